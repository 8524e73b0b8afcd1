import { Readable } from "node:stream";
import type { ClientRequestConstructorOptions } from "electron";
import { type Session, session } from "./session";
import { checkOptions, Emitter, strict, unsupported } from "./strict";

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

interface Answer {
  status: number;
  headers: { name: string; value: string }[];
  body: Buffer;
}

const OPTIONS = ["method", "url", "headers", "session", "useSessionCookies", "redirect"];

/** A request with a session's cookies, which asks before it follows a redirect. */
class ClientRequest extends Emitter {
  private readonly url: string;
  private readonly method: string;
  private readonly headers: Record<string, string>;
  private body: Buffer | undefined;
  private followed = false;
  private over = false;

  private readonly session: Session;

  constructor(options: ClientRequestConstructorOptions) {
    super("ClientRequest", ["response", "redirect", "error", "abort"]);
    checkOptions("net.request", options, OPTIONS);
    this.url = new URL(options.url ?? "").href;
    if (!/^https?:/.test(this.url)) unsupported(`net.request to ${this.url}`);
    if (!options.useSessionCookies) unsupported("net.request without its session's cookies");
    if (options.redirect !== "manual") unsupported("net.request that follows redirects by itself");
    this.session = (options.session as unknown as Session) ?? session.fromPartition("");
    this.method = options.method ?? "GET";
    this.headers = (options.headers ?? {}) as Record<string, string>;
  }

  end(body?: Buffer): this {
    this.body = body;
    this.run().catch((error: unknown) => !this.over && this.emit("error", error));
    return this;
  }
  abort(): void {
    if (this.over) return;
    this.over = true;
    this.emit("abort");
  }
  followRedirect(): void {
    this.followed = true;
  }

  private async ask(url: string, method: string): Promise<Answer> {
    const { request } = await this.session.context;
    try {
      const response = await request.fetch(url, {
        method,
        headers: this.headers,
        ...(method !== "GET" && this.body && { data: this.body }),
        maxRedirects: 0,
        timeout: 0,
      });
      const body = await response.body();
      return { status: response.status(), headers: response.headersArray(), body };
    } catch (error) {
      throw netError(error);
    } finally {
      await this.session.cookies.look();
    }
  }

  private async run(): Promise<void> {
    let { url, method } = this;
    for (let hops = 0; hops <= 20; hops++) {
      const answer = await this.ask(url, method);
      if (this.over) return;
      const headers: Record<string, string[]> = {};
      for (const { name, value } of answer.headers) {
        const key = name.toLowerCase();
        headers[key] = [...(headers[key] ?? []), value];
      }
      const target = answer.status >= 300 && answer.status < 400 && headers.location?.[0];
      if (!target) {
        this.emit("response", incoming(answer, headers));
        return;
      }
      url = new URL(target, url).href;
      if (answer.status === 303 || (answer.status < 303 && method === "POST")) method = "GET";
      this.followed = false;
      this.emit("redirect", answer.status, method, url, headers);
      if (this.over) return;
      if (!this.followed) throw new Error("Redirect was cancelled");
    }
    throw new Error("net::ERR_TOO_MANY_REDIRECTS");
  }
}

/** The answer as a stream; headers that come once are plain text, but for cookies. */
function incoming({ status, body }: Answer, headers: Record<string, string[]>) {
  const joined = Object.entries(headers).map(([name, values]) => [
    name,
    name === "set-cookie" ? values : values.join(", "),
  ]);
  return Object.assign(Readable.from(body.length ? [body] : [], { objectMode: false }), {
    statusCode: status,
    headers: Object.fromEntries(joined) as Record<string, string | string[]>,
  });
}

export const net = strict("net", {
  request: (options: ClientRequestConstructorOptions) => new ClientRequest(options),
});
