import type { DescMessage } from "@bufbuild/protobuf";
import { Code, ConnectError, type Interceptor } from "@connectrpc/connect";
import { FRAYED, MENDABLE } from "../../bridge/headers";
import { StillWorkingSchema } from "../../protocol";

/** How long a request is followed while it fails on the way. */
const MEND_MS = 180_000;
const FIRST_WAIT_MS = 1000;
const LONGEST_WAIT_MS = 10_000;
/** When a call that is not followed is given up. */
const CALL_MS = 120_000;

/**
 * Follows a request that carries an id until the server has answered it: again at once while the
 * server is still at it, after a wait while it fails on the way.
 */
export const following: Interceptor = (next) => async (request) => {
  if (request.stream || !hasRequestId(request.method.input)) return next(request);
  const message = request.message as typeof request.message & { requestId: string };
  // Every try carries the same id, and the caller's own record is left as it is.
  const asked = {
    ...request,
    message: { ...message, requestId: message.requestId || crypto.randomUUID() },
  };
  let failingSince: number | undefined;
  let wait = FIRST_WAIT_MS;
  for (;;) {
    try {
      return await next(asked);
    } catch (failure) {
      if (request.signal.aborted) throw failure;
      if (isStillWorking(failure)) {
        failingSince = undefined;
        wait = FIRST_WAIT_MS;
        continue;
      }
      if (!isMendable(failure)) throw failure;
      failingSince ??= performance.now();
      if (performance.now() - failingSince > MEND_MS) throw failure;
      await pause(wait, request.signal);
      if (request.signal.aborted) throw failure;
      wait = Math.min(wait * 2, LONGEST_WAIT_MS);
    }
  }
};

/** Gives up a call that nobody follows and that gets no answer. */
export const deadline: Interceptor = (next) => async (request) => {
  if (request.stream || hasRequestId(request.method.input)) return next(request);
  const late = new AbortController();
  const timer = setTimeout(() => late.abort(), CALL_MS);
  try {
    return await next({ ...request, signal: AbortSignal.any([request.signal, late.signal]) });
  } catch (failure) {
    if (!late.signal.aborted || request.signal.aborted) throw failure;
    throw new ConnectError(`no answer in ${CALL_MS / 60_000} minutes`, Code.DeadlineExceeded);
  } finally {
    clearTimeout(timer);
  }
};

function hasRequestId(message: DescMessage): boolean {
  return message.field.requestId?.fieldKind === "scalar";
}

function isStillWorking(failure: unknown): boolean {
  return failure instanceof ConnectError && failure.findDetails(StillWorkingSchema).length > 0;
}

/** An error that is not the server's word: what was asked may have been done or not. */
export function madeOnTheWay(failure: unknown): failure is ConnectError {
  return failure instanceof ConnectError && failure.metadata.has(FRAYED);
}

function isMendable(failure: unknown): boolean {
  return madeOnTheWay(failure) && failure.metadata.has(MENDABLE);
}

function pause(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(done, ms);
    function done() {
      clearTimeout(timer);
      signal.removeEventListener("abort", done);
      resolve();
    }
    signal.addEventListener("abort", done);
  });
}
