import type { ServerResponse } from "node:http";
import {
  type DescMessage,
  fromJson,
  type JsonObject,
  type JsonValue,
  type Message,
  type MessageShape,
  toJson,
} from "@bufbuild/protobuf";
import { Code, ConnectError } from "@connectrpc/connect";
import {
  BedSchema,
  EntrySchema,
  JobSchema,
  PrinterSchema,
  SliceSchema,
  WatchEventSchema,
} from "../protocol";
import { type CallLog, methodNamed } from "./calls";
import type { Control } from "./feature";
import { FEATURES } from "./features";
import type { Quarn } from "./quarn";
import { found, invalid } from "./refusals";
import { isSeed, sow } from "./seeds";
import { type Table, withFields } from "./table";

/** What befalls the next calls of a method, or the next requests of "blobs" or "camera". */
interface Fault {
  method: string;
  times?: number;
  delayMs?: number;
  /** The call waits until everything held is released. */
  hold?: boolean;
  refuse?: { code?: string; message?: string };
  /** The connection closes without an answer. */
  drop?: boolean;
  /** Something other than the server answers. */
  answer?: { status?: number; type?: string; body?: unknown; headers?: Record<string, string> };
}

/** The code of a protocol error by its name, as "not_found" or "NotFound". */
function codeOf(name = "failed_precondition"): Code {
  const letters = (text: string) => text.replaceAll("_", "").toLowerCase();
  const code = Object.entries(Code).find(([key]) => letters(key) === letters(name));
  if (typeof code?.[1] !== "number") throw invalid(`There is no code "${name}"`);
  return code[1];
}

export class Faults {
  readonly #waiting: (Fault & { times: number; released?: Promise<void> | undefined })[] = [];
  readonly #held: (() => void)[] = [];
  readonly #refusals = new Map<string, ConnectError[]>();

  add(fault: Fault): undefined {
    const { method = "" } = fault;
    if (!/^(blobs|camera)$/.test(method) && !methodNamed(method))
      throw invalid(`There is no method "${method}"`);
    if (fault.refuse) codeOf(fault.refuse.code);
    const released = fault.hold ? new Promise<void>((go) => this.#held.push(go)) : undefined;
    this.#waiting.push({ times: 1, ...fault, released });
  }

  release(): undefined {
    for (const go of this.#held.splice(0)) go();
  }

  /** Whether the next call of a method will never reach the protocol. */
  keepsOff(name: string): boolean {
    const fault = this.#waiting.find(({ method }) => method === name);
    return Boolean(fault?.drop || fault?.answer);
  }

  /** Whether a fault has answered in the server's place. */
  async meet(name: string, response: ServerResponse): Promise<boolean> {
    const fault = this.#waiting.find(({ method }) => method === name);
    if (!fault) return false;
    if (--fault.times <= 0) this.#waiting.splice(this.#waiting.indexOf(fault), 1);
    const { delayMs, refuse, drop, answer } = fault;
    await fault.released;
    if (delayMs) await new Promise((resolve) => setTimeout(resolve, delayMs));
    if (drop) {
      response.destroy();
      return true;
    }
    if (answer) {
      const type = answer.type ?? "text/html";
      response.writeHead(answer.status ?? 200, { "Content-Type": type, ...answer.headers });
      const { body = "" } = answer;
      response.end(typeof body === "string" ? body : JSON.stringify(body));
      return true;
    }
    if (refuse) {
      const refusals = this.#refusals.get(name) ?? [];
      refusals.push(new ConnectError(refuse.message ?? "refused", codeOf(refuse.code)));
      this.#refusals.set(name, refusals);
    }
    return false;
  }

  /** Inside the protocol, where a refusal can be put into the call's own form. */
  refuse(name: string): void {
    const refusal = this.#refusals.get(name)?.shift();
    if (refusal) throw refusal;
  }
}

export type Simulation = (command: Record<string, unknown>) => Promise<object>;

/** What stands beside a command's name to say more of it. */
const MORE = new Set(["set", "limit"]);

const LISTS: Record<string, [DescMessage, (quarn: Quarn) => Message[]]> = {
  printers: [PrinterSchema, (quarn) => quarn.printers.list()],
  beds: [BedSchema, (quarn) => quarn.beds.list()],
  jobs: [JobSchema, (quarn) => quarn.jobs.list()],
  entries: [EntrySchema, (quarn) => quarn.entries.list()],
  slices: [SliceSchema, (quarn) => quarn.slices.list()],
};

/** Records that can be given other fields, in their JSON form. */
function setters(quarn: Quarn): Record<string, Control> {
  const set = <S extends DescMessage>(schema: S, table: Table<MessageShape<S>>): Control => {
    return (id: string, { set = {} }: { set?: JsonObject }) => {
      table.put(withFields(schema, found(table.get(id), `"${id}"`), set));
      return undefined;
    };
  };
  return {
    bed: set(BedSchema, quarn.beds),
    part: set(EntrySchema, quarn.entries),
    slice: set(SliceSchema, quarn.slices),
  };
}

/**
 * For whoever drives the simulation: looks at it, changes anything in it, and lets things go wrong.
 * One command does all that its members name.
 */
export function simulationOf(
  quarn: Quarn,
  log: CallLog,
  faults: Faults,
  cutStreams: () => void,
): Simulation {
  const controls: Record<string, Control> = {
    ...setters(quarn),
    next: (fault: Fault) => faults.add(fault),
    release: () => faults.release(),
    calls: (method: string) => ({ calls: log.take(method) }),
    /** The program ends as it does when something in it fails. */
    crash: () => process.exit(1),
    streams: () => ({ streams: quarn.changes.open }),
    list: (name: string, { limit }: { limit?: number }) => {
      const [schema, records] = found(LISTS[name], `"${name}"`);
      return {
        list: records(quarn)
          .slice(0, limit)
          .map((record) => toJson(schema, record)),
      };
    },
    event: (event: JsonValue) => {
      quarn.changes.gather(fromJson(WatchEventSchema, event));
      quarn.changes.send();
      return undefined;
    },
    stream: (state: "silent" | "cut" | "on") => {
      quarn.changes.silent = state === "silent";
      if (state === "cut") cutStreams();
      return undefined;
    },
    seed: async (seed: unknown) => {
      if (!isSeed(seed)) throw invalid(`There is no seed "${seed}"`);
      await sow(quarn, seed);
      return {};
    },
  };
  for (const feature of FEATURES) Object.assign(controls, feature.controls?.(quarn));
  return async (command) => {
    const names = Object.keys(command).filter((name) => !MORE.has(name));
    const unknown = names.find((name) => !Object.hasOwn(controls, name));
    if (unknown !== undefined) throw invalid(`There is no command "${unknown}"`);
    const told = {};
    for (const name of names) Object.assign(told, await controls[name]?.(command[name], command));
    return told;
  };
}
