import type {
  CallbackResponse,
  OnBeforeRequestListenerDetails,
  OnCompletedListenerDetails,
  OnErrorOccurredListenerDetails,
  WebRequestFilter,
} from "electron";
import type { BrowserContext, Request } from "playwright-core";
import { checkOptions, strict, unsupported } from "./strict";

const ids = new WeakMap<Request, number>();
let lastId = 0;

/** One number for a request and everywhere it was sent on to. */
function idOf(request: Request): number {
  const from = request.redirectedFrom();
  if (from) return idOf(from);
  const id = ids.get(request) ?? ++lastId;
  ids.set(request, id);
  return id;
}

/** Tests a request by patterns as "https://example.com/api/*". */
function matcher(filter: WebRequestFilter): (url: string) => boolean {
  checkOptions("webRequest's filter", filter, ["urls"]);
  const tests = filter.urls.map((pattern) => {
    const plain = pattern.replace(/[.+?^${}()|[\]\\]/g, "\\$&");
    return new RegExp(`^${plain.replaceAll("*", ".*")}$`);
  });
  return (url) => tests.some((test) => test.test(url));
}

/** What a listener is told of a request: a part of what Electron tells. */
const details = <Details>(request: Request, more: Partial<Details> = {}): Details =>
  strict("the request's details", {
    id: idOf(request),
    url: request.url(),
    method: request.method(),
    ...more,
  }) as Details;

/** Watches the requests of a session's pages. Each event takes one listener. */
export class WebRequest {
  private readonly watched = new Set<string>();

  constructor(private readonly context: Promise<BrowserContext>) {}

  private watch(event: string, start: (context: BrowserContext) => unknown): void {
    if (this.watched.has(event)) unsupported(`another listener in the place of ${event}'s`);
    this.watched.add(event);
    this.context.then(start);
  }

  onBeforeRequest(
    filter: WebRequestFilter,
    listener: (
      details: OnBeforeRequestListenerDetails,
      go: (response: CallbackResponse) => void,
    ) => void,
  ): void {
    const matches = matcher(filter);
    this.watch("onBeforeRequest", (context) =>
      context.route(
        (url) => matches(url.href),
        (route, request) => {
          const bytes = request.postDataBuffer();
          const uploadData = bytes ? [{ type: "rawData" as const, bytes }] : [];
          listener(details<OnBeforeRequestListenerDetails>(request, { uploadData }), (response) => {
            checkOptions("webRequest's answer", response, []);
            route.fallback().catch(() => {});
          });
        },
      ),
    );
  }

  onCompleted(
    filter: WebRequestFilter,
    listener: (details: OnCompletedListenerDetails) => void,
  ): void {
    const matches = matcher(filter);
    this.watch("onCompleted", (context) =>
      context.on("requestfinished", async (request) => {
        const response = matches(request.url()) ? await request.response() : null;
        // One that was sent on completes where it arrives.
        if (!response || (response.status() < 400 && response.headers().location)) return;
        const responseHeaders: Record<string, string[]> = {};
        for (const { name, value } of await response.headersArray()) {
          responseHeaders[name] = [...(responseHeaders[name] ?? []), value];
        }
        const statusCode = response.status();
        listener(details<OnCompletedListenerDetails>(request, { responseHeaders, statusCode }));
      }),
    );
  }

  onErrorOccurred(
    filter: WebRequestFilter,
    listener: (details: OnErrorOccurredListenerDetails) => void,
  ): void {
    const matches = matcher(filter);
    this.watch("onErrorOccurred", (context) =>
      context.on("requestfailed", (request) => {
        if (matches(request.url())) listener(details(request));
      }),
    );
  }
}
