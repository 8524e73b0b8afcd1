/*
 * Sends HTTP requests through Playwright and reports on them with the events of Electron's own
 * request class. Calling end starts a loop in which each hop is one fetch; a redirect is announced
 * and followed by that loop, and the final answer is wrapped as a readable stream. Whether cookies
 * are used decides if the session's browser context sends the request or a context made for that
 * hop alone. The fetch-like function at the end builds on the same class and turns its events into
 * a promise of a Response.
 */
import { Readable } from "node:stream";
import type { ClientRequestConstructorOptions } from "electron";
import type { APIRequestContext, BrowserContext } from "playwright-core";
import type { Cookies } from "./cookies";
import { way } from "./network";
import { playwright } from "./playwright";
import { checkOptions, Emitter, unsupported } from "./strict";

/**
 * The first pattern that fits wins, so the order decides when a text matches several. A text with
 * ECONNREFUSED becomes net::ERR_CONNECTION_REFUSED; one that fits no pattern becomes
 * net::ERR_FAILED.
 */
const ERRORS: [RegExp, string][] = [
  [/ECONNREFUSED/, "CONNECTION_REFUSED"],
  [/ENOTFOUND|EAI_AGAIN/, "NAME_NOT_RESOLVED"],
  [/socket hang up/, "EMPTY_RESPONSE"],
  [/ECONNRESET|EPIPE/, "CONNECTION_RESET"],
  [/ETIMEDOUT/, "CONNECTION_TIMED_OUT"],
  [/ENETUNREACH|EHOSTUNREACH/, "ADDRESS_UNREACHABLE"],
  [/Proxy connection ended/, "INTERNET_DISCONNECTED"],
  [/certificate|self.signed/i, "CERT_AUTHORITY_INVALID"],
];

/** Words a failure as Chromium does. */
function netError(error: unknown): Error {
  const found = ERRORS.find(([pattern]) => pattern.test(String(error)));
  return new Error(`net::ERR_${found?.[1] ?? "FAILED"}`);
}

/** What a request needs of its session. */
interface Jar {
  /**
   * Awaited only by requests that use cookies.
   */
  context: Promise<BrowserContext>;
  cookies: Cookies;
}

interface Answer {
  status: number;
  statusText: string;
  headers: { name: string; value: string }[];
  body: Buffer;
}

const OPTIONS = [
  "method",
  "url",
  "headers",
  "session",
  "partition",
  "credentials",
  "useSessionCookies",
  "redirect",
  "origin",
  "cache",
  "referrerPolicy",
];

/** A request with a session's cookies, as far as it asks for them. */
export class ClientRequest extends Emitter {
  private readonly url: string;
  private readonly method: string;
  private readonly redirect: string;
  private readonly withCookies: boolean;
  private readonly headers = new Map<string, string>();
  private readonly parts: Buffer[] = [];
  /**
   * Holds for one redirect at a time: run clears it just before each redirect event and reads it
   * right after.
   */
  private followed = false;
  /**
   * Set by abort alone. Once true, run emits nothing more for an answer that still arrives, and a
   * late failure stays silent.
   */
  private over = false;

  constructor(
    options: ClientRequestConstructorOptions,
    private readonly session: Jar,
  ) {
    super("ClientRequest", ["response", "redirect", "error", "abort", "close", "finish"]);
    checkOptions("net.request", options, OPTIONS);
    // An address that does not parse throws here, from the constructor, and not as an error event.
    // The parsed form has its scheme in lower case, which the next check relies on.
    this.url = new URL(options.url ?? "").href;
    if (!/^https?:/.test(this.url)) unsupported(`net.request to ${this.url}`);
    this.method = (options.method ?? "GET").toUpperCase();
    this.redirect = options.redirect ?? "follow";
    // An explicit useSessionCookies wins, even when it is false and credentials says "include".
    // With neither given, the request goes without cookies.
    this.withCookies = options.useSessionCookies ?? options.credentials === "include";
    for (const [name, value] of Object.entries(options.headers ?? {})) {
      this.setHeader(name, String(value));
    }
  }

  setHeader(name: string, value: string): void {
    // Names are kept in lower case, so setting "Accept" after "accept" replaces the value instead
    // of sending both.
    this.headers.set(name.toLowerCase(), value);
  }
  getHeader = (name: string): string => this.headers.get(name.toLowerCase()) ?? "";
  removeHeader(name: string): void {
    this.headers.delete(name.toLowerCase());
  }
  write(chunk: string | Buffer): boolean {
    // Buffer.from copies the chunk, so the caller may reuse its own. Nothing is sent until end.
    this.parts.push(Buffer.from(chunk));
    return true;
  }
  /**
   * The callback waits for "finish", which comes with the first answer and not when the body has
   * been handed over. If the first hop fails or is aborted, it is not called. "close" follows in
   * every case, once run has settled.
   */
  end(chunk?: string | Buffer, encoding?: string, callback?: () => void): this {
    if (chunk) this.write(Buffer.from(chunk as string, encoding as BufferEncoding));
    if (callback) this.once("finish", callback);
    this.run()
      .catch((error: unknown) => !this.over && this.emit("error", error))
      .finally(() => this.emit("close"));
    return this;
  }
  /**
   * The fetch under way is not cancelled: its answer is dropped when it comes, and "close" waits
   * for that.
   */
  abort(): void {
    if (this.over) return;
    this.over = true;
    this.emit("abort");
  }
  /**
   * Counts only when called from within a "redirect" listener, because run checks the flag as soon
   * as the event has been emitted.
   */
  followRedirect(): void {
    this.followed = true;
  }

  /**
   * Makes a single hop. With maxRedirects at 0 Playwright hands back the redirect itself, which
   * run needs to announce it and to choose the next method.
   */
  private async ask(url: string, method: string): Promise<Answer> {
    // The context without cookies is new for each hop, so a cookie set by a redirect is not sent
    // to its target.
    const context = this.withCookies
      ? (await this.session.context).request
      : await playwright().request.newContext({ proxy: await way });
    try {
      const response = await context.fetch(url, {
        method,
        headers: Object.fromEntries(this.headers),
        ...(method !== "GET" && this.parts.length > 0 && { data: Buffer.concat(this.parts) }),
        maxRedirects: 0,
        timeout: 0,
      });
      // The body has to be read before the context is disposed of below, since that discards its
      // responses.
      const body = await response.body();
      const headers = response.headersArray();
      return { status: response.status(), statusText: response.statusText(), headers, body };
    } catch (error) {
      throw netError(error);
    } finally {
      // Runs after failures too, as a hop may have changed the session's cookies before it failed.
      if (this.withCookies) await this.session.cookies.look();
      else await (context as APIRequestContext).dispose();
    }
  }

  /**
   * Up to 21 hops are made, so 20 redirects can be followed; a redirect in the 21st answer is
   * still announced and then fails. A listener may abort during any event, hence the checks of the
   * flag after waiting and after the redirect event.
   */
  private async run(): Promise<void> {
    let { url, method } = this;
    for (let hops = 0; hops <= 20; hops++) {
      const answer = await this.ask(url, method);
      if (this.over) return;
      if (hops === 0) this.emit("finish");
      const headers: Record<string, string[]> = {};
      for (const { name, value } of answer.headers) {
        const key = name.toLowerCase();
        headers[key] = [...(headers[key] ?? []), value];
      }
      // A 3xx answer without a location, such as a 304, is a final answer.
      const target = answer.status >= 300 && answer.status < 400 && headers.location?.[0];
      if (!target) {
        this.emit("response", incoming(answer, headers));
        return;
      }
      if (this.redirect === "error") {
        throw new Error("Attempted to redirect, but redirect policy was 'error'");
      }
      // A relative location such as "/next" is resolved against the hop just made, not against the
      // first address.
      url = new URL(target, url).href;
      // A POST answered with 302 goes on as GET, for which ask leaves the body out; after 307 it
      // stays a POST and the body is sent again.
      if (answer.status === 303 || (answer.status < 303 && method === "POST")) method = "GET";
      this.followed = false;
      this.emit("redirect", answer.status, method, url, headers);
      if (this.over) return;
      if (this.redirect === "manual" && !this.followed) throw new Error("Redirect was cancelled");
    }
    throw new Error("net::ERR_TOO_MANY_REDIRECTS");
  }
}

/** The answer as a stream; headers that come once are plain text, but for cookies. */
function incoming({ status, statusText, body }: Answer, headers: Record<string, string[]>) {
  const joined = Object.entries(headers).map(([name, values]) => [
    name,
    name === "set-cookie" ? values : values.join(", "),
  ]);
  // Readable.from makes object streams unless told otherwise, and this one carries bytes. An empty
  // body gives a stream that ends at once.
  return Object.assign(Readable.from(body.length ? [body] : [], { objectMode: false }), {
    statusCode: status,
    statusMessage: statusText,
    headers: Object.fromEntries(joined) as Record<string, string | string[]>,
  });
}

/** As in Electron, a redirect left to the caller fails, and the answer does not tell its address. */
export async function fetchIn(
  session: Jar,
  input: string | Request,
  init?: RequestInit,
): Promise<Response> {
  const request = new Request(input, init);
  const { method, url, redirect, credentials, signal } = request;
  const body = Buffer.from(await request.arrayBuffer());
  return new Promise((resolve, reject) => {
    // A Request's default credentials are "same-origin", which counts as "include" here: only
    // "omit" goes without cookies.
    const sent = new ClientRequest(
      {
        method,
        url,
        redirect,
        credentials: credentials === "omit" ? "omit" : "include",
        headers: Object.fromEntries(request.headers),
      },
      session,
    );
    signal.addEventListener("abort", () => {
      sent.abort();
      // An aborted request emits neither a response nor an error, so without this the promise
      // would stay pending.
      reject(signal.reason);
    });
    sent.on("error", reject);
    sent.on("response", (answer: ReturnType<typeof incoming>) => {
      const { statusCode: status, statusMessage: statusText } = answer;
      // Each set-cookie value becomes a pair of its own, as cookies cannot be joined with commas.
      const headers = Object.entries(answer.headers).flatMap(([name, value]) =>
        [value].flat().map((one): [string, string] => [name, one]),
      );
      // The Response constructor throws when one of these statuses comes with a body, even an
      // empty stream.
      const empty = [204, 205, 304].includes(status) || method === "HEAD";
      const stream = empty ? null : (Readable.toWeb(answer) as ReadableStream);
      resolve(new Response(stream, { status, statusText, headers }));
    });
    sent.end(body.length ? body : undefined);
  });
}
