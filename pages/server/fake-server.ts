import { type ConnectRouter, createConnectRouter } from "@connectrpc/connect";
import { createFetchHandler } from "@connectrpc/connect/protocol";
import { vi } from "vitest";

/** For tests: lets the pages' own transport reach these routes in place of the shell. */
export function serve(routes: (router: ConnectRouter) => void): void {
  const router = createConnectRouter();
  routes(router);
  const handlers = new Map(
    router.handlers.map((handler) => [handler.requestPath, createFetchHandler(handler)]),
  );
  vi.stubGlobal("fetch", async (address: string, { signal, ...request }: RequestInit) => {
    const handler = handlers.get(new URL(address).pathname);
    if (!handler) return new Response(null, { status: 404 });
    const answer = handler(new Request(address, request));
    return signal ? cancellable(answer, signal) : answer;
  });
}

/** An answer that ends, as the browser's does, when its request is cancelled. */
async function cancellable(answer: Promise<Response>, signal: AbortSignal): Promise<Response> {
  let cancel = () => {};
  const cancelled = new Promise<never>((_, reject) => {
    cancel = () => reject(signal.reason);
    signal.addEventListener("abort", cancel);
  });
  try {
    signal.throwIfAborted();
    const given = await Promise.race([answer, cancelled]);
    return new Response(given.body?.pipeThrough(new TransformStream(), { signal }), given);
  } finally {
    signal.removeEventListener("abort", cancel);
  }
}
