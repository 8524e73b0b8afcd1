import { Code, ConnectError } from "@connectrpc/connect";

/** A refusal people read: a plain sentence. */
export function refusal(message: string, code = Code.FailedPrecondition): ConnectError {
  return new ConnectError(message, code);
}

export function invalid(message: string): ConnectError {
  return refusal(message, Code.InvalidArgument);
}

/** `what` as in "the bed". */
export function found<T>(thing: T | undefined, what: string): T {
  if (thing === undefined)
    throw refusal(`${what.charAt(0).toUpperCase()}${what.slice(1)} was not found`, Code.NotFound);
  return thing;
}

/** Why something failed, in the words for people. */
export const sentenceOf = (error: unknown): string => ConnectError.from(error).rawMessage;

const FULL = "The disk that quarn writes to is full";
const UNWRITABLE = "quarn cannot write to the disk where it keeps its data";

/** Why something could not be written to the disk, in words for whoever asked for it. */
export function unkept(error: unknown): Error {
  const { code = "" } = error as NodeJS.ErrnoException;
  if (/^(ENOSPC|EDQUOT)$/.test(code))
    return refusal(`${FULL}. Make room on it, then try again.`, Code.ResourceExhausted);
  if (/^(EROFS|EACCES|EPERM|EIO|ENXIO|ENODEV|ESTALE|EFBIG)$/.test(code))
    return refusal(UNWRITABLE, Code.Internal);
  return error as Error;
}

/** What keeps things off the disk, for whoever waits for it; empty when the error is another. */
export function diskProblem(error: unknown): string {
  const { code } = ConnectError.from(error);
  if (code === Code.ResourceExhausted) return FULL;
  return code === Code.Internal ? UNWRITABLE : "";
}
