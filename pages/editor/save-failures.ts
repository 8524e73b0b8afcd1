import { Code, ConnectError } from "@connectrpc/connect";
import { trouble, UNREACHABLE } from "../server/freshness";
import { madeOnTheWay } from "../server/interceptors";

// What a save that failed says of the edits in it. Whatever is none of these is a refusal.

/** No word of the server: it may have done what it was asked or not. */
export function isUnheard(failure: unknown): boolean {
  return madeOnTheWay(failure) || trouble(failure).problem === UNREACHABLE;
}

/** Something went wrong in the server, perhaps for a moment: it does not say that the edit is bad. */
export function isFault(failure: unknown): boolean {
  const { code } = ConnectError.from(failure);
  return code === Code.Internal || code === Code.DataLoss || code === Code.ResourceExhausted;
}

/** Others changed the plates or their folder since they were read. */
export function isConflict(failure: unknown): boolean {
  const { code, message } = ConnectError.from(failure);
  return (
    code === Code.Aborted ||
    /aborted|changed since|is in another folder now|folder is no longer there/i.test(message)
  );
}
