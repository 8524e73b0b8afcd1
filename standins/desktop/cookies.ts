/*
 * Offers Electron's cookie calls on top of a Playwright browser context and, given a file, stores
 * the cookies there as JSON. One map holds the last snapshot of the browser's cookies. A look
 * fetches them anew, tells the differences from that map as "changed" events and then writes the
 * file. The timer, set, remove and flushStore all ask for looks, which run one after another,
 * while get reads straight from the browser and leaves the snapshot alone.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import type { Cookie, CookiesGetFilter, CookiesSetDetails } from "electron";
import type { BrowserContext } from "playwright-core";
import { checkOptions, Emitter } from "./strict";

type Kept = Awaited<ReturnType<BrowserContext["cookies"]>>[number];

/** Pages set cookies without telling, so they are looked at while pages are open. */
const LOOK_MS = 200;

const SAME_SITE = { Strict: "strict", Lax: "lax", None: "no_restriction" } as const;
/**
 * Not a plain inverse: "unspecified" has no counterpart in Playwright, so it is stored as Lax and
 * reads back as "lax".
 */
const BACK = { strict: "Strict", lax: "Lax", no_restriction: "None", unspecified: "Lax" } as const;

const shown = (cookie: Kept): Cookie => ({
  name: cookie.name,
  value: cookie.value,
  domain: cookie.domain,
  hostOnly: !cookie.domain.startsWith("."),
  path: cookie.path,
  secure: cookie.secure,
  httpOnly: cookie.httpOnly,
  session: cookie.expires === -1,
  ...(cookie.expires !== -1 && { expirationDate: cookie.expires }),
  sameSite: SAME_SITE[cookie.sameSite],
});

/**
 * JSON keeps the three parts apart, so no character in a name or path can make two cookies share
 * an id.
 */
const idOf = ({ name, domain, path }: Kept) => JSON.stringify([name, domain, path]);

export class Cookies extends Emitter {
  private before = new Map<string, Kept>();
  private looking: Promise<void> = Promise.resolve();

  /** `file` keeps the cookies between runs; without one they go with the application. */
  constructor(
    private readonly context: Promise<BrowserContext>,
    private readonly file?: string,
  ) {
    super("cookies", ["changed"]);
    // Without the empty handler, a context that fails to open would be an unhandled rejection
    // here.
    context.then(
      (open) => {
        setInterval(() => open.pages().length > 0 && this.look(), LOOK_MS).unref();
      },
      () => {},
    );
  }

  /** The cookies of earlier runs; those of a session have gone with it. */
  static kept(file: string): Kept[] {
    try {
      const kept: Kept[] = JSON.parse(readFileSync(file, "utf8"));
      // A session cookie has expires -1, so this one comparison drops it along with the expired
      // ones.
      return kept.filter(({ expires }) => expires > Date.now() / 1000);
    } catch {
      return [];
    }
  }

  /** Tells what has changed since it last looked. */
  look(): Promise<void> {
    // Waiting for the look before it keeps two from comparing with the same snapshot; the catch
    // lets later looks run after a failed one.
    this.looking = this.looking
      .then(async () => {
        const open = await this.context;
        const now = new Map((await open.cookies()).map((cookie) => [idOf(cookie), cookie]));
        const { before } = this;
        this.before = now;
        let changed = false;
        const tell = (cookie: Kept, cause: string, removed: boolean) => {
          changed = true;
          this.emit("changed", {}, shown(cookie), cause, removed);
        };
        for (const [id, cookie] of before) {
          if (!now.has(id)) tell(cookie, "explicit", true);
        }
        for (const [id, cookie] of now) {
          const old = before.get(id);
          if (old && JSON.stringify(old) === JSON.stringify(cookie)) continue;
          // A value going from a to b gives two events: a removed as "overwrite", then b as
          // "inserted".
          if (old) tell(old, "overwrite", true);
          tell(cookie, "inserted", false);
        }
        if (changed) this.write();
      })
      .catch(() => {});
    return this.looking;
  }

  private write(): void {
    if (!this.file) return;
    mkdirSync(dirname(this.file), { recursive: true });
    writeFileSync(this.file, JSON.stringify([...this.before.values()]), { mode: 0o600 });
  }

  async get(filter: CookiesGetFilter): Promise<Cookie[]> {
    const { url, domain, ...rest } = filter;
    checkOptions("cookies.get", rest, ["name", "path", "secure", "session", "httpOnly"]);
    const bare = (text: string) => text.replace(/^\./, "");
    const found = (await (await this.context).cookies(url)).map(shown);
    // With the domain "example.com", the hosts "example.com" and "shop.example.com" pass but
    // "myexample.com" does not, as the dot before the suffix must match.
    return found.filter((cookie) => {
      const host = bare(cookie.domain ?? "");
      const inDomain = !domain || host === bare(domain) || host.endsWith(`.${bare(domain)}`);
      return (
        inDomain &&
        Object.entries(rest).every(
          ([key, value]) => value === undefined || cookie[key as keyof Cookie] === value,
        )
      );
    });
  }

  async set(details: CookiesSetDetails): Promise<void> {
    const { url, name = "", value = "", domain, path = "/", expirationDate } = details;
    const { hostname, protocol } = new URL(url);
    const { secure = false, httpOnly = false, sameSite = "lax" } = details;
    if (secure && protocol !== "https:") {
      throw new Error(
        "Failed to set cookie - The cookie was set with an invalid Secure attribute.",
      );
    }
    const context = await this.context;
    // A given domain gets exactly one leading dot and so covers subdomains; without one the cookie
    // belongs to the url's host alone.
    await context.addCookies([
      {
        name,
        value,
        domain: domain ? `.${domain.replace(/^\./, "")}` : hostname,
        path,
        expires: expirationDate ?? -1,
        secure,
        httpOnly,
        sameSite: BACK[sameSite],
      },
    ]);
    await this.look();
  }

  async remove(url: string, name: string): Promise<void> {
    const context = await this.context;
    for (const { domain, path } of await context.cookies(url)) {
      await context.clearCookies({ name, domain, path });
    }
    await this.look();
  }

  async flushStore(): Promise<void> {
    await this.look();
    // A look writes only after a change; this writes regardless.
    this.write();
  }
}
