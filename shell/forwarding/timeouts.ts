import { leaveConnections } from "./connections";
import { followed } from "./followed";
import { inWords, isStream } from "./network-errors";

/**
 * Requests on their way to the server. A connection that was lost without a word, as by a computer
 * that slept, would keep its request, and whoever waits for the same thing, for many minutes.
 */

/** How long nothing may be heard of a stored file or a picture. */
const FILE_MS = 30_000;
/** A call may take work: the pages give their calls two minutes, and say so themselves. */
const CALL_MS = 130_000;

type End = (what: string, code: string) => void;

/** Ends each request that is on its way. */
const ends = new Set<End>();
/** Those of streams, by when they were last heard. */
const streams = new Map<End, number>();

const isStreamed = (headers: Headers) => isStream(headers.get("Content-Type") ?? "");

/** How long to wait for a word; without end for streams, whose pages watch them, and for uploads. */
function patienceFor(method: string, headers: Headers): number | undefined {
  if (method === "GET" || method === "HEAD") return FILE_MS;
  return method === "POST" && !isStreamed(headers) ? CALL_MS : undefined;
}

/**
 * Makes one request, which ends with the other signals, or when nothing is heard for longer than the
 * patience.
 */
export async function attempt(
  request: (signal: AbortSignal) => Promise<Response>,
  method: string,
  headers: Headers,
  others: AbortSignal[],
): Promise<Response> {
  const patience = patienceFor(method, headers);
  const ending = new AbortController();
  let giveUp = (_why: unknown) => {};
  // The HTTP client forgets its signal once it has answered and memory was cleared.
  const stop = (why: unknown) => {
    ending.abort(why);
    giveUp(why);
  };
  // Told as the HTTP client tells what happens to a connection.
  const end: End = (what, code) =>
    stop(new TypeError("fetch failed", { cause: Object.assign(new Error(what), { code }) }));
  let silence = "ETIMEDOUT";
  const heard = <T>(word: Promise<T>): Promise<T> => {
    const silent = () => end("no word from the server", silence);
    const timer = patience === undefined ? undefined : setTimeout(silent, patience);
    const awaited = new Promise<T>((done, fail) => {
      giveUp = fail;
      word.then(done, fail);
      if (ending.signal.aborted) fail(ending.signal.reason);
    });
    return awaited.finally(() => clearTimeout(timer));
  };
  const unfollow = others.map((other) => follow(other, stop));
  ends.add(end);
  if (isStreamed(headers)) streams.set(end, performance.now());
  const over = () => {
    ends.delete(end);
    streams.delete(end);
    for (const leave of unfollow) leave();
  };
  try {
    const answer = await heard(request(ending.signal));
    // Whatever has begun to answer was cut off.
    silence = "ECONNRESET";
    return followed(answer, over, async (piece) => {
      try {
        const word = await heard(piece);
        if (streams.has(end)) streams.set(end, performance.now());
        return word;
      } catch (failure) {
        throw inWords(failure);
      }
    });
  } catch (failure) {
    over();
    throw failure;
  }
}

/** Calls `stop` with the reason once a signal is given; gives back what leaves it. */
function follow(signal: AbortSignal, stop: (why: unknown) => void) {
  const given = () => stop(signal.reason);
  if (signal.aborted) given();
  else signal.addEventListener("abort", given);
  return () => signal.removeEventListener("abort", given);
}

/**
 * A connection of this time was lost: streams that were not heard since would be silent until their
 * pages notice.
 */
export function endSilentStreams(time: number) {
  for (const [end, heardAt] of streams)
    if (heardAt < time) end("the network has changed", "ECONNRESET");
}

/** The computer has slept, and its connections may be gone: all that is on its way ends. */
export function endRequests() {
  leaveConnections();
  for (const end of ends) end("the computer has slept", "ECONNRESET");
}
