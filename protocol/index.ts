export * from "./gen/quarn/v1/account_pb";
export * from "./gen/quarn/v1/clients_pb";
export * from "./gen/quarn/v1/forecast_pb";
export * from "./gen/quarn/v1/quarn_pb";
export * from "./gen/quarn/v1/registry_pb";
export * from "./gen/quarn/v1/stats_pb";
export * from "./gen/quarn/v1/tags_pb";
