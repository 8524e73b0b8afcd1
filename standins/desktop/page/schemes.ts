import type { PageFacts } from "./messages";

/**
 * Lets the page fetch the application's schemes, which Chromium refuses as unknown: the calls go to
 * a port of this computer. It keeps six connections to one host, so they are spread over many.
 */
export function fetchSchemes(facts: PageFacts): void {
  const { fetch } = window;
  let calls = 0;
  window.fetch = async (input, init) => {
    const given = input instanceof Request ? input : undefined;
    const address = new URL(given?.url ?? String(input), document.baseURI);
    const scheme = address.protocol.slice(0, -1);
    if (!facts.schemes.includes(scheme)) return fetch(input, init);
    if (init?.body instanceof ReadableStream) {
      throw new TypeError("The desktop stand-in does not support a stream as a request's body.");
    }
    const host = facts.loopback.replace("*", String(++calls % 16));
    const there = `${host}/${scheme}/${address.host}${address.pathname}${address.search}`;
    const from = given && {
      method: given.method,
      headers: given.headers,
      signal: given.signal,
      ...(given.body && { body: await given.blob() }),
    };
    const response = await fetch(there, { ...from, ...init });
    return Object.defineProperty(response, "url", { value: address.href });
  };
}
