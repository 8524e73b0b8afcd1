import { join } from "node:path";
import type { Session as ElectronSession, WebContents } from "electron";
import type { BrowserContext, Page } from "playwright-core";
import { running } from "./chromium";
import { fetchIn } from "./client-request";
import { Cookies } from "./cookies";
import { desk } from "./desk";
import { protocol } from "./scheme";
import { strict, unsupported } from "./strict";
import { WebRequest } from "./web-request";

type Ask = Parameters<ElectronSession["setPermissionRequestHandler"]>[0];
type Check = Parameters<ElectronSession["setPermissionCheckHandler"]>[0];

/** The page that asks when a permission handler is only tried. */
const NOBODY = strict("WebContents", {}) as WebContents;

/** What a page may do unasked until its session has somebody who decides. */
const GRANTED = ["camera", "clipboard-read", "geolocation", "microphone", "notifications"];

const sessions = new Map<string, Session>();

/** Cookies and site storage of their own. Of a lasting session the cookies last, and no more. */
export class Session {
  readonly context: Promise<BrowserContext>;
  readonly cookies: Cookies;
  readonly webRequest: WebRequest;

  constructor(private readonly partition: string) {
    const name = /^persist:([\w-]+)$/.exec(partition)?.[1];
    const file = name && join(desk.data, "browser", `cookies-${name}.json`);
    this.context = partition
      ? running.then(async ({ profile }) => {
          const browser = profile.browser();
          if (!browser) throw new Error("Chromium has gone.");
          const context = await browser.newContext({
            viewport: null,
            colorScheme: null,
            // The hosts played on this computer vouch for themselves.
            ignoreHTTPSErrors: true,
          });
          if (file) await context.addCookies(Cookies.kept(file));
          return context;
        })
      : running.then(({ profile }) => profile);
    this.context.then((context) => context.grantPermissions(GRANTED)).catch(() => {});
    this.cookies = new Cookies(this.context, file || undefined);
    this.webRequest = strict("webRequest", new WebRequest(this.context));
    // biome-ignore lint/correctness/noConstructorReturn: a session refuses by name what it cannot do
    return strict("Session", this);
  }

  fetch = (input: string | Request, init?: RequestInit): Promise<Response> =>
    fetchIn(this, input, init);
  newPage = async (): Promise<Page> =>
    this.partition ? (await this.context).newPage() : (await running).newPage();
  /** As in Electron, what answers the application's own schemes does so in its own session alone. */
  get answersSchemes(): boolean {
    return !this.partition;
  }
  get protocol(): typeof protocol {
    if (!this.answersSchemes) unsupported("a scheme of another session");
    return protocol;
  }
  isPersistent = (): boolean => !this.partition || this.partition.startsWith("persist:");

  async clearStorageData(options?: object): Promise<void> {
    if (options) unsupported("clearing only some of a session's data");
    const context = await this.context;
    await context.setStorageState({ cookies: [], origins: [] });
    await this.cookies.look();
  }

  /** From now on Chromium grants nothing, so a handler can only refuse: both are tried once. */
  setPermissionRequestHandler(handler: Ask): void {
    this.context.then((context) => context.clearPermissions()).catch(() => {});
    const answer = (granted: boolean) => granted && unsupported("granting a permission");
    handler?.(NOBODY, "notifications", answer, { requestingUrl: "", isMainFrame: true });
  }
  setPermissionCheckHandler(handler: Check): void {
    const details = { requestingUrl: "", isMainFrame: true };
    if (handler?.(null, "notifications", "", details)) unsupported("granting a permission");
  }
}

function fromPartition(partition: string): Session {
  const before = sessions.get(partition);
  if (before) return before;
  const made = new Session(partition);
  sessions.set(partition, made);
  return made;
}

export const session = strict("session", {
  fromPartition,
  get defaultSession(): Session {
    return fromPartition("");
  },
});

/** Writes what is to last before the application ends. */
export const keepSessions = (): Promise<unknown> =>
  Promise.all([...sessions.values()].map(({ cookies }) => cookies.flushStore()));
