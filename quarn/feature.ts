// How a folder of the program joins it: it exports one `Feature`, which stands in the list in features.ts.
import type { DescService } from "@bufbuild/protobuf";
import type { HandlerContext, ServiceImpl } from "@connectrpc/connect";
import type { Quarn } from "./quarn";

interface Service {
  service: DescService;
  methods(quarn: Quarn): object;
}

/**
 * A service and how its calls are answered. A method that answers at once is one change: when it
 * throws, nothing has changed. One that awaits does its changes in `quarn.change`.
 */
export function serve<S extends DescService>(
  service: S,
  methods: (quarn: Quarn) => Partial<ServiceImpl<S>>,
): Service {
  return { service, methods };
}

/** The name of the computer a call comes from: who did it, in logs and versions. */
export const callerOf = (quarn: Quarn, context: HandlerContext) =>
  quarn.access.nameOf(context.requestHeader.get("Authorization"));

/** Whether a call is answered in the binary form, not in JSON. */
export const isBinary = ({ requestHeader }: HandlerContext) =>
  /^application\/(connect\+)?proto$/.test(requestHeader.get("Content-Type") ?? "");

/** "demo" looks like a small shop that has printed for a year, "large" holds thousands of things. */
export type Seed = "demo" | "empty" | "large";

export interface Feature {
  services: Service[];
  /** Puts in place what a new quarn of this kind begins with; features do so in the list's order. */
  seed?(quarn: Quarn, seed: Seed): void | Promise<void>;
  /** What goes on by itself, from the program's start on. */
  start?(quarn: Quarn): void;
  /**
   * What can be done here through /simulation: a command `{"name":value,"more":…}` calls `name` with
   * the value and the whole command, and what comes back is told.
   */
  controls?(quarn: Quarn): Record<string, Control>;
}

// biome-ignore lint/suspicious/noExplicitAny: commands are written by hand, in JSON
export type Control = (value: any, command: any) => object | undefined | Promise<object>;
