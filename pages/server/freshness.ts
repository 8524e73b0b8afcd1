import { Code, ConnectError } from "@connectrpc/connect";
import { message } from "../data/formats";

export const UNREACHABLE = "Can't reach quarn";

/** How current something shown is. */
export interface Freshness {
  /** When it was last known to be current, in milliseconds since 1970; 0 when never. */
  at: number;
  /** What keeps it from being brought up to date, in a few words; empty when nothing does. */
  problem: string;
  /** The failure's own words. */
  detail: string;
}

/** What a slot knows of its last read. */
interface Read extends Freshness {
  data: unknown;
  copied: number;
}

/** The change stream, which keeps what it tells of current. */
interface Stream {
  heardAt: number;
  unreachable: boolean;
}

export function freshOf(read: Read, stream?: Stream): Freshness {
  const own = read.data === undefined ? 0 : read.at;
  if (read.problem) {
    return { at: own || read.copied, problem: read.problem, detail: read.detail };
  }
  const at = own && stream ? Math.max(own, stream.heardAt) : own;
  if (!stream?.unreachable) return { at, problem: "", detail: "" };
  return { at: at || read.copied, problem: UNREACHABLE, detail: "" };
}

/** How current a view made of several things is: as the oldest, with the first problem. */
export function combine(...parts: (Freshness | undefined)[]): Freshness {
  const all = parts.filter((part) => part !== undefined);
  const troubled = all.find(({ problem }) => problem);
  return {
    at: all.length > 0 ? Math.min(...all.map(({ at }) => at)) : 0,
    problem: troubled?.problem ?? "",
    detail: troubled?.detail ?? "",
  };
}

/** What a failed read is called. */
export function trouble(error: unknown): { problem: string; detail: string } {
  const cut =
    !(error instanceof ConnectError) ||
    error.code === Code.Unavailable ||
    error.code === Code.DeadlineExceeded ||
    // So the browser says that a request reached nothing.
    error.cause instanceof TypeError;
  return { problem: cut ? UNREACHABLE : "Couldn't refresh", detail: message(error) };
}

const FINAL = [
  Code.InvalidArgument,
  Code.NotFound,
  Code.PermissionDenied,
  Code.Unauthenticated,
  Code.Unimplemented,
];

/** The same would be refused again. */
export const isFinal = (failure: unknown): boolean =>
  failure instanceof ConnectError && FINAL.includes(failure.code);

/** The server does not have what was asked for. Some say so in words, as does a road that leads nowhere. */
export const isMissing = (failure: unknown): boolean =>
  failure instanceof ConnectError &&
  (failure.code === Code.NotFound ||
    (trouble(failure).problem !== UNREACHABLE && /not.?found/i.test(failure.rawMessage)));
