/*
 * Turns what Playwright reports of a browser context into three webRequest events of Electron. An
 * on method splits its arguments with read, builds a handler that checks the address and shapes
 * the details with common, and hands it to watch, which ties it to the context once that is there.
 * Only onBeforeRequest steps into the traffic: it holds a request until the listener answers,
 * while the other two merely listen.
 */
import type {
  CallbackResponse,
  OnBeforeRequestListenerDetails,
  OnCompletedListenerDetails,
  OnErrorOccurredListenerDetails,
  WebRequestFilter,
} from "electron";
import type { BrowserContext, Request, Route } from "playwright-core";
import { checkOptions, unsupported } from "./strict";

const TYPES: Record<string, string> = {
  document: "mainFrame",
  fetch: "xhr",
  websocket: "webSocket",
};

const ids = new WeakMap<Request, number>();
let lastId = 0;

/** One number for a request and everywhere it was sent on to. */
function idOf(request: Request): number {
  // Goes back to the first request of a chain: if A was sent on to B and B to C, all three get A's
  // number.
  const from = request.redirectedFrom();
  if (from) return idOf(from);
  const id = ids.get(request) ?? ++lastId;
  ids.set(request, id);
  return id;
}

/** Tests an address by patterns as "https://*.example.com/api/*". */
function matcher(patterns: string[]): (url: string) => boolean {
  const tests = patterns.map((pattern) => {
    if (pattern === "<all_urls>") return /^/;
    const [, scheme, host, path] = /^(\*|[\w-]+):\/\/([^/]*)(\/.*)$/.exec(pattern) ?? [];
    if (!scheme || host === undefined || !path) throw new Error(`Invalid url pattern ${pattern}`);
    const plain = (text: string) => text.replace(/[.+?^${}()|[\]\\]/g, "\\$&");
    // A leading "*." also stands for no subdomain: "*.example.com" takes example.com and
    // api.example.com but not myexample.com. plain leaves the star unescaped so that this step and
    // the one for the path can still find it.
    const hosts = host === "*" ? "[^/]*" : plain(host).replace(/^\*\\\./, "([^/]+\\.)?");
    return new RegExp(
      `^${scheme === "*" ? "https?" : scheme}://${hosts}${plain(path).replaceAll("*", ".*")}$`,
    );
  });
  return (url) => tests.some((test) => test.test(url));
}

const common = (request: Request) => ({
  id: idOf(request),
  url: request.url(),
  method: request.method(),
  resourceType: (TYPES[request.resourceType()] ??
    request.resourceType()) as OnCompletedListenerDetails["resourceType"],
  referrer: request.headers().referer ?? "",
  timestamp: Date.now(),
});

type Listener<Details, Rest extends unknown[] = []> = (details: Details, ...rest: Rest) => void;

/** The filter may be left out, and a listener may be taken away. */
function read<L>(given: unknown[]): { matches: (url: string) => boolean; listener: L | null } {
  // A lone argument is the listener or null, and then every address matches.
  const filter = given.length > 1 ? (given[0] as WebRequestFilter) : { urls: ["<all_urls>"] };
  checkOptions("webRequest's filter", filter, ["urls"]);
  return { matches: matcher(filter.urls), listener: given.at(-1) as L | null };
}

/** Watches the requests of a session's pages. Each event has one listener, as in Electron. */
export class WebRequest {
  private readonly undo: Record<string, () => void> = {};

  constructor(private readonly context: Promise<BrowserContext>) {}

  private watch(event: string, start: (context: BrowserContext) => () => void): void {
    const before = this.undo[event];
    let stop: (() => void) | undefined;
    let over = false;
    // The way to stop is kept before the context is there. A listener replaced during that wait is
    // marked over and never starts; one already started is stopped before its successor begins.
    this.undo[event] = () => {
      over = true;
      stop?.();
    };
    before?.();
    this.context.then((context) => {
      if (!over) stop = start(context);
    });
  }

  onBeforeRequest(...given: unknown[]): void {
    type Answer = [(response: CallbackResponse) => void];
    const { matches, listener } = read<Listener<OnBeforeRequestListenerDetails, Answer>>(given);
    const test = (url: URL) => matches(url.href);
    const handle = (route: Route, request: Request) => {
      const bytes = request.postDataBuffer();
      const uploadData = bytes ? [{ type: "rawData" as const, bytes }] : [];
      listener?.({ ...common(request), uploadData }, ({ cancel, redirectURL }) => {
        if (redirectURL) unsupported("sending a request elsewhere");
        // Fallback leaves the request to handlers set earlier. Either promise may fail when the
        // page has gone by the time of the answer, which must not become an unhandled rejection.
        (cancel ? route.abort("blockedbyclient") : route.fallback()).catch(() => {});
      });
    };
    this.watch("before", (context) => {
      if (!listener) return () => {};
      context.route(test, handle);
      // Playwright finds the route to remove by these same two references.
      return () => context.unroute(test, handle);
    });
  }

  onCompleted(...given: unknown[]): void {
    const { matches, listener } = read<Listener<OnCompletedListenerDetails>>(given);
    // A 302 with a location is passed over, while a 304 without one is told.
    const finished = async (request: Request) => {
      const response = matches(request.url()) ? await request.response() : null;
      // One that was sent on completes where it arrives.
      if (!response || (response.status() < 400 && response.headers().location)) return;
      const responseHeaders: Record<string, string[]> = {};
      for (const { name, value } of await response.headersArray()) {
        // A name may come several times: two set-cookie headers give one entry with two values.
        responseHeaders[name] = [...(responseHeaders[name] ?? []), value];
      }
      listener?.({
        ...common(request),
        responseHeaders,
        statusCode: response.status(),
        statusLine: `HTTP/1.1 ${response.status()} ${response.statusText()}`,
        fromCache: false,
        error: "net::OK",
      });
    };
    this.watch("completed", (context) => {
      context.on("requestfinished", finished);
      return () => context.off("requestfinished", finished);
    });
  }

  onErrorOccurred(...given: unknown[]): void {
    const { matches, listener } = read<Listener<OnErrorOccurredListenerDetails>>(given);
    // The error is told up to its first dot: "net::ERR_BLOCKED_BY_CLIENT.Inspector" becomes
    // "net::ERR_BLOCKED_BY_CLIENT".
    const failed = (request: Request) => {
      if (!matches(request.url())) return;
      // Chromium adds who blocked it.
      const error = request.failure()?.errorText.split(".")[0] ?? "net::ERR_FAILED";
      listener?.({ ...common(request), fromCache: false, error });
    };
    this.watch("failed", (context) => {
      context.on("requestfailed", failed);
      return () => context.off("requestfailed", failed);
    });
  }
}
