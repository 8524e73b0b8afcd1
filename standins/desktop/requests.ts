import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import type { CDPSession } from "playwright-core";
import { answer, fetchable, loopback, registered } from "./scheme";

/** A page's request that Chromium holds until it is told what to do. */
export interface Held {
  requestId: string;
  request: { url: string; urlFragment?: string; method: string; headers: Record<string, string> };
  frameId: string;
  resourceType: string;
  redirectedRequestId?: string;
}

/** Holds documents, and pictures and styles of the application's schemes. */
export async function holdRequests(cdp: CDPSession): Promise<void> {
  const schemes = registered().map((scheme) => ({ urlPattern: `${scheme}:*` }));
  const documents = { urlPattern: "*", resourceType: "Document" as const };
  await cdp.send("Fetch.enable", { patterns: [...schemes, documents] });
}

async function fulfil(cdp: CDPSession, { requestId }: Held, response: Response): Promise<void> {
  await cdp.send("Fetch.fulfillRequest", {
    requestId,
    responseCode: response.status,
    responseHeaders: Array.from(response.headers, ([name, value]) => ({ name, value })),
    body: Buffer.from(await response.arrayBuffer()).toString("base64"),
  });
}

/** Lets a document's policy allow the loopback port exactly where it allows the scheme itself. */
function reachable(document: string): string {
  const origin = loopback().split("/", 3).join("/");
  return document.replace(/connect-src[^;"]*/g, (sources) =>
    sources.replace(/\b([\w-]+):(?=\s|$)/g, (source, scheme) =>
      fetchable().includes(scheme) ? `${source} ${origin}` : source,
    ),
  );
}

/**
 * Lets a request go its way: to the file, to the network or, where the page's session has one, to the
 * scheme's handler.
 */
export async function letGo(cdp: CDPSession, held: Held, answersSchemes: boolean): Promise<void> {
  const { url, method, headers } = held.request;
  try {
    if (registered().includes(new URL(url).protocol.slice(0, -1))) {
      if (!answersSchemes) {
        await refuse(cdp, held, "Failed");
        return;
      }
      await fulfil(cdp, held, await answer(url, { method, headers }));
    } else if (url.startsWith("file:") && held.resourceType === "Document") {
      const document = reachable(readFileSync(fileURLToPath(url), "utf8"));
      const type = { "content-type": "text/html; charset=utf-8" };
      await fulfil(cdp, held, new Response(document, { headers: type }));
    } else {
      await cdp.send("Fetch.continueRequest", { requestId: held.requestId });
    }
  } catch (error) {
    if (await refuse(cdp, held, "Failed")) console.error(`${url}:`, error);
  }
}

/** Fails a request, and tells whether its page was still there. */
export function refuse(
  cdp: CDPSession,
  { requestId }: Held,
  errorReason: "Aborted" | "Failed",
): Promise<boolean> {
  return cdp.send("Fetch.failRequest", { requestId, errorReason }).then(
    () => true,
    () => false,
  );
}
