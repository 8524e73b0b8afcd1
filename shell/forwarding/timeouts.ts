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
/** Connections that nobody uses are kept this long, and one that was lost meanwhile looks as well. */
const KEPT_MS = 5000;

interface Try {
  isAnswered: boolean;
  end(what: string, code: string): void;
}

const tries = new Set<Try>();

/** How long to wait for a word; without end for streams, whose pages watch them, and for uploads. */
export function patienceFor(method: string, headers: Headers): number | undefined {
  if (method === "GET") return FILE_MS;
  const isStream = headers.get("Content-Type")?.startsWith("application/connect+");
  return method === "POST" && !isStream ? CALL_MS : undefined;
}

/** Makes one request, which ends when nothing is heard of it for longer than the patience. */
export async function attempt(
  request: (signal: AbortSignal) => Promise<Response>,
  patience: number | undefined,
  cancelled?: AbortSignal | null,
): Promise<Response> {
  const ending = new AbortController();
  const one: Try = {
    isAnswered: false,
    // Told as the HTTP client tells what happens to a connection.
    end: (what, code) =>
      ending.abort(
        new TypeError("fetch failed", { cause: Object.assign(new Error(what), { code }) }),
      ),
  };
  const heard = async <T>(word: Promise<T>): Promise<T> => {
    const silent = () => one.end("no word from the server", "ETIMEDOUT");
    const timer = patience === undefined ? undefined : setTimeout(silent, patience);
    return word.finally(() => clearTimeout(timer));
  };
  tries.add(one);
  const over = () => void tries.delete(one);
  try {
    const { signal } = ending;
    const answer = await heard(request(cancelled ? AbortSignal.any([cancelled, signal]) : signal));
    one.isAnswered = true;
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
  const end = (one: Try) => one.end("the computer has slept", "ECONNRESET");
  for (const one of tries) end(one);
  // What was asked since may have been given a connection from before.
  setTimeout(() => {
    for (const one of tries) if (!one.isAnswered) end(one);
  }, KEPT_MS).unref();
}
