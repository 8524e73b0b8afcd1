import { Code, ConnectError } from "@connectrpc/connect";
import { BedsMovedSchema } from "../../../protocol";
import { trouble, UNREACHABLE } from "../../server/freshness";
import { madeOnTheWay } from "../../server/retries";

// What a save that failed says of the edits in it. Whatever is none of these is a refusal.

/** No word of the server: it may have done what it was asked or not. */
export function isUnheard(failure: unknown): boolean {
  return madeOnTheWay(failure) || trouble(failure).problem === UNREACHABLE;
}

/** Something is wrong with the server, perhaps for a moment: it does not say that the edit is bad. */
const FAULTS = [Code.Internal, Code.DataLoss, Code.ResourceExhausted, Code.Unauthenticated];

/** The server does not do it, and would not if it were asked again. */
export const isRefusal = (failure: unknown): boolean =>
  !isUnheard(failure) && !FAULTS.includes(ConnectError.from(failure).code);

const CHANGED = /aborted|changed since/i;

/**
 * Others changed the plates or their folder since they were read: a server tells it by a code or in
 * words. `names` are those that it may speak of.
 */
export function isConflict(failure: unknown, names: readonly string[]): boolean {
  const { code, rawMessage } = ConnectError.from(failure);
  const misleading = names.filter((name) => CHANGED.test(name));
  // A name may hold another one.
  const longest = misleading.toSorted((a, b) => b.length - a.length);
  const words = longest.reduce((text, name) => text.replaceAll(name, ""), rawMessage);
  return code === Code.Aborted || CHANGED.test(words.replace(/"[^"]*"|“[^”]*”/g, ""));
}

/** Others moved the plates, or deleted the folder that they were in. */
export const isElsewhere = (failure: unknown): boolean =>
  ConnectError.from(failure).findDetails(BedsMovedSchema).length > 0;
