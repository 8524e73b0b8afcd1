import { leaveConnections } from "./connections";
import { followed } from "./followed";
import { inWords } from "./network-errors";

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

/** How long to wait for a word; without end for streams, whose pages watch them, and for uploads. */
export function patienceFor(method: string, headers: Headers): number | undefined {
  if (method === "GET" || method === "HEAD") return FILE_MS;
  const isStream = headers.get("Content-Type")?.startsWith("application/connect+");
  return method === "POST" && !isStream ? CALL_MS : undefined;
}

/** Makes one request, which ends with the other signals, or when nothing is heard for longer than the patience. */
export async function attempt(
  request: (signal: AbortSignal) => Promise<Response>,
  patience: number | undefined,
  others: AbortSignal[],
): Promise<Response> {
  const ending = new AbortController();
  // Told as the HTTP client tells what happens to a connection.
  const end: End = (what, code) =>
    ending.abort(
      new TypeError("fetch failed", { cause: Object.assign(new Error(what), { code }) }),
    );
  let silence = "ETIMEDOUT";
  const heard = async <T>(word: Promise<T>): Promise<T> => {
    const silent = () => end("no word from the server", silence);
    const timer = patience === undefined ? undefined : setTimeout(silent, patience);
    return word.finally(() => clearTimeout(timer));
  };
  ends.add(end);
  const over = () => void ends.delete(end);
  try {
    const answer = await heard(request(AbortSignal.any([ending.signal, ...others])));
    // Whatever has begun to answer was cut off.
    silence = "ECONNRESET";
    return followed(answer, over, (piece) =>
      heard(piece).catch((failure) => {
        throw inWords(failure);
      }),
    );
  } catch (failure) {
    over();
    throw failure;
  }
}

/** The computer has slept, and its connections may be gone: all that is on its way ends. */
export function endRequests() {
  leaveConnections();
  for (const end of ends) end("the computer has slept", "ECONNRESET");
}
