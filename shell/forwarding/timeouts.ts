import { followed } from "./followed";
import { inWords, isStream } from "./network-errors";

/** How long nothing may be heard of a stored file or a picture. */
const FILE_MS = 30_000;
/** A call may take work: the pages give their calls two minutes, and say so themselves. */
const CALL_MS = 130_000;

/** How long to wait for a word; without end for streams, whose pages watch them, and for uploads. */
function patienceFor(method: string, headers: Headers): number | undefined {
  if (method === "GET" || method === "HEAD") return FILE_MS;
  const isCall = method === "POST" && !isStream(headers.get("Content-Type") ?? "");
  return isCall ? CALL_MS : undefined;
}

/** Makes one request, which ends when it is cancelled or nothing is heard for longer than the patience. */
export async function attempt(
  request: (signal: AbortSignal) => Promise<Response>,
  method: string,
  headers: Headers,
  cancelled?: AbortSignal | null,
): Promise<Response> {
  const patience = patienceFor(method, headers);
  const ending = new AbortController();
  let giveUp = (_why: unknown) => {};
  // The HTTP client forgets its signal once it has answered and memory was cleared.
  const end = (why: unknown) => {
    ending.abort(why);
    giveUp(why);
  };
  let silence = "ETIMEDOUT";
  const silent = () => {
    // Told as the HTTP client tells what happens to a connection.
    const cause = Object.assign(new Error("no word from the server"), { code: silence });
    end(new TypeError("fetch failed", { cause }));
  };
  const heard = <T>(word: Promise<T>): Promise<T> => {
    const timer = patience === undefined ? undefined : setTimeout(silent, patience);
    const awaited = new Promise<T>((done, fail) => {
      giveUp = fail;
      word.then(done, fail);
      if (ending.signal.aborted) fail(ending.signal.reason);
    });
    return awaited.finally(() => clearTimeout(timer));
  };
  const cancel = () => end(cancelled?.reason);
  if (cancelled?.aborted) cancel();
  else cancelled?.addEventListener("abort", cancel);
  const over = () => cancelled?.removeEventListener("abort", cancel);
  try {
    const answer = await heard(request(ending.signal));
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
