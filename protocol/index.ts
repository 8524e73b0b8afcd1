export * from "./gen/quarn/v1/account_pb";
export * from "./gen/quarn/v1/beds_pb";
export * from "./gen/quarn/v1/clients_pb";
export * from "./gen/quarn/v1/errors_pb";
export * from "./gen/quarn/v1/folders_pb";
export * from "./gen/quarn/v1/forecast_pb";
export * from "./gen/quarn/v1/history_pb";
export * from "./gen/quarn/v1/library_pb";
export * from "./gen/quarn/v1/notifications_pb";
export * from "./gen/quarn/v1/onshape_pb";
export * from "./gen/quarn/v1/pairing_pb";
export * from "./gen/quarn/v1/parts_pb";
export * from "./gen/quarn/v1/printers_pb";
export * from "./gen/quarn/v1/queue_pb";
export * from "./gen/quarn/v1/registry_pb";
export * from "./gen/quarn/v1/settings_pb";
export * from "./gen/quarn/v1/slices_pb";
export * from "./gen/quarn/v1/stats_pb";
export * from "./gen/quarn/v1/tags_pb";
export * from "./gen/quarn/v1/tasks_pb";
export * from "./gen/quarn/v1/watch_pb";
export { lazily } from "./lazily";

/** The values of an enum that say something. A table for all of them does not compile without a new one. */
export type Known<E extends number> = Exclude<E, 0>;
