import { readFileSync } from "node:fs";
import { resolve } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import type { HandlerDetails, WebPreferences, WindowOpenHandlerResponse } from "electron";
import type { CDPSession, Dialog, Page } from "playwright-core";
import { decode, encode } from "./clone";
import { desk, surroundings } from "./desk";
import {
  inPage,
  type PageFacts,
  type PageMessage,
  type PageState,
  type WindowMessage,
} from "./in-page";
import { type Frame, invoked, received } from "./ipc";
import { answer, fetchable, leaveParcel, registered } from "./scheme";
import { type Session, session as sessions } from "./session";
import { allowed, Emitter, strict, unsupported } from "./strict";

const EVENTS = [
  "did-finish-load",
  "did-fail-load",
  "did-start-navigation",
  "will-navigate",
  "did-navigate",
  "did-navigate-in-page",
  "dom-ready",
  "destroyed",
  "render-process-gone",
  "page-title-updated",
];

/** Letters from which on a message is fetched rather than told. */
const PARCEL = 256 * 1024;

/** The global name by which a window reaches its page. */
const NAME = `desktop${Math.random().toString(36).slice(2)}`;

/** Where the pointer last was, as a page's own words for it. */
export const POINTER = `globalThis.${NAME}.pointer`;

/** The address that answers what pages fetch of the registered schemes. */
export const pages = { loopback: "" };

const all = new Set<WebContents>();

let shortcuts: string[] = [];
let pressed: (keys: string) => void = () => {};
/** Pages let these keys go to the menu when they don't use them. */
export function followShortcuts(keys: string[], run: (keys: string) => void): void {
  shortcuts = keys;
  pressed = run;
  for (const contents of all) contents.tellState({});
}

type OpenHandler = (details: HandlerDetails) => WindowOpenHandlerResponse;

let lastId = 0;
export class WebContents extends Emitter {
  readonly id = ++lastId;
  readonly opened: Promise<{ page: Page; cdp: CDPSession }>;
  readonly mainFrame: Frame;
  readonly session: Session;
  private url = "";
  private title = "";
  private gone = false;
  /** True while the shell itself has the page go somewhere. */
  private sent = false;
  /** True once the page itself has asked to go somewhere. */
  private asked = false;
  private loaded: Promise<void> = Promise.resolve();
  private context = 0;
  private frameId = "";
  private stateScript = "";
  private state: PageState = { visible: true, focused: false, shortcuts };
  private telling: Promise<void> = Promise.resolve();
  private openHandler: OpenHandler | undefined;
  /** A mouse's side button, which is the window's to tell. */
  onCommand: (command: string) => void = () => {};
  /** On a screen the person gives and takes the focus, and closes windows. */
  onFocus: (has: boolean) => void = () => {};
  onClose: () => void = () => {};

  constructor(preferences: WebPreferences) {
    super("webContents", EVENTS);
    const self = this;
    this.mainFrame = strict("WebFrameMain", {
      get url() {
        return self.url;
      },
      get origin() {
        return new URL(self.url).origin;
      },
      parent: null,
      get top() {
        return self.mainFrame;
      },
    });
    this.session =
      (preferences.session as unknown as Session | undefined) ??
      sessions.fromPartition(preferences.partition ?? "");
    all.add(this);
    this.opened = this.open(preferences);
    this.opened.catch((error: unknown) => {
      if (!this.gone) console.error("A window could not be opened:", error);
    });
  }

  private async open(preferences: WebPreferences) {
    const page = await this.session.newPage();
    const cdp = await page.context().newCDPSession(page);
    page.on("popup", (popup) => popup.close().catch(() => {}));
    page.on("close", () => this.destroyed());
    page.on("dialog", (dialog) => this.dialog(dialog));
    page.on("crash", () =>
      this.emit("render-process-gone", {}, { reason: "crashed", exitCode: 1 }),
    );
    page.on("pageerror", (error) => console.error(`${this.url}:`, error));
    page.on("console", (message) => {
      // Chromium says so for each window that closes before anybody has touched it.
      if (message.text().includes("'beforeunload'")) return;
      if (message.type() === "error") console.error(`${this.url}: ${message.text()}`);
    });
    cdp.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      if (name !== `${NAME}Wire`) return;
      this.heard(JSON.parse(payload), executionContextId).catch((error: unknown) => {
        if (!this.gone) console.error("A page's message failed:", error);
      });
    });
    cdp.on("Page.frameNavigated", ({ frame }) => {
      if (frame.parentId) return;
      this.url = frame.url + (frame.urlFragment ?? "");
      this.emit("did-navigate", {}, this.url, -1, "");
    });
    cdp.on("Page.frameRequestedNavigation", ({ frameId, url, reason, disposition }) => {
      if (frameId !== this.frameId) return;
      if (disposition === "currentTab") this.asked = true;
      else if (reason === "other") this.dropped(page, url);
    });
    cdp.on("Page.navigatedWithinDocument", ({ url }) => {
      this.url = url;
      this.emit("did-start-navigation", this.navigation(url, true), url, true, true);
      this.emit("did-navigate-in-page", {}, url, true);
    });
    cdp.on("Page.domContentEventFired", () => this.emit("dom-ready", {}));
    cdp.on("Page.loadEventFired", () => this.emit("did-finish-load", {}));
    cdp.on("Fetch.requestPaused", (paused) => {
      this.requested(cdp, paused).catch((error: unknown) => {
        if (!this.gone) console.error(`${paused.request.url}:`, error);
      });
    });
    const facts: PageFacts = {
      name: NAME,
      onScreen: !desk.headless,
      mac: surroundings.platform === "darwin",
      loopback: pages.loopback.replace("*", `w${this.id}-*`),
      schemes: fetchable(),
    };
    const preload = preferences.preload
      ? `(require, module, exports) => {${readFileSync(preferences.preload, "utf8")}\n}`
      : "undefined";
    const source = `(${inPage})(${JSON.stringify(facts)}, ${encode}, ${decode}, ${preload});`;
    await Promise.all([
      page.emulateMedia({ colorScheme: desk.dark ? "dark" : "light" }),
      cdp.send("Page.enable"),
      // Windows on a screen have their real focus.
      cdp.send("Emulation.setFocusEmulationEnabled", { enabled: desk.headless }),
      cdp.send("Runtime.enable"),
      cdp.send("Runtime.addBinding", { name: `${NAME}Wire` }),
      cdp.send("Page.addScriptToEvaluateOnNewDocument", { source }),
      cdp.send("Fetch.enable", {
        patterns: [
          ...registered().map((scheme) => ({ urlPattern: `${scheme}:*` })),
          { urlPattern: "*", resourceType: "Document" as const },
        ],
      }),
      this.writeState(cdp),
    ]);
    this.frameId = (await cdp.send("Page.getFrameTree")).frameTree.frame.id;
    return { page, cdp };
  }

  private navigation(url: string, isSameDocument: boolean) {
    return { url, isSameDocument, isMainFrame: true, frame: this.mainFrame };
  }

  private async requested(
    cdp: CDPSession,
    { requestId, request, frameId, resourceType, redirectedRequestId }: Paused,
  ): Promise<void> {
    if (registered().some((scheme) => request.url.startsWith(`${scheme}:`))) {
      const response = await answer(request.url, {
        method: request.method,
        headers: request.headers,
      });
      await cdp.send("Fetch.fulfillRequest", {
        requestId,
        responseCode: response.status,
        responseHeaders: Array.from(response.headers, ([name, value]) => ({ name, value })),
        body: Buffer.from(await response.arrayBuffer()).toString("base64"),
      });
      return;
    }
    const ofPage = frameId === this.frameId && resourceType === "Document";
    const url = request.url + (request.urlFragment ?? "");
    if (ofPage && !redirectedRequestId) {
      const details = this.navigation(url, false);
      this.emit("did-start-navigation", details, url, false, true);
      // A reload that no page asked for comes from a driving program or the developer tools.
      const asks = !this.sent && (this.asked || url !== this.url);
      this.asked = false;
      if (asks && !allowed(this, "will-navigate", details, url)) {
        await cdp.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
        return;
      }
    }
    if (ofPage && request.url.startsWith("file:")) {
      const file = fileURLToPath(request.url);
      await cdp.send("Fetch.fulfillRequest", {
        requestId,
        responseCode: 200,
        responseHeaders: [{ name: "content-type", value: "text/html" }],
        body: Buffer.from(reachable(readFileSync(file, "utf8"))).toString("base64"),
      });
      return;
    }
    await cdp.send("Fetch.continueRequest", { requestId });
  }

  private async heard(message: PageMessage, context: number): Promise<void> {
    if (message.kind === "started") {
      this.context = context;
      return;
    }
    if (context !== this.context) return;
    if (message.kind === "invoke") {
      const done = await invoked(this, message.channel, decode(message.args) as unknown[]);
      if (context === this.context) await this.tell({ kind: "answer", id: message.id, ...done });
    } else if (message.kind === "send") {
      received(this, message.channel, decode(message.args) as unknown[]);
    } else if (message.kind === "open") {
      this.asksToOpen(message.url);
    } else if (message.kind === "shortcut") {
      pressed(message.keys);
    } else if (message.kind === "focus") {
      this.onFocus(message.has);
    } else if (message.kind === "title") {
      this.title = message.title;
      this.emit("page-title-updated", {}, message.title, true);
    } else if (message.kind === "command") {
      this.onCommand(message.command);
    } else {
      const paths = await Promise.all(
        Array.from({ length: message.count }, (_, index) => this.pathOf(message.id, index)),
      );
      await this.tell({ kind: "paths", id: message.id, paths });
    }
  }

  private async pathOf(id: number, index: number): Promise<string> {
    const { cdp } = await this.opened;
    const { result } = await cdp.send("Runtime.callFunctionOn", {
      executionContextId: this.context,
      functionDeclaration: `(id, index) => globalThis.${NAME}.file(id, index)`,
      arguments: [{ value: id }, { value: index }],
    });
    if (!result.objectId) return "";
    return (await cdp.send("DOM.getFileInfo", { objectId: result.objectId })).path;
  }

  /** A page on a screen asks before it goes, so that the shell can keep its window open. */
  private async dialog(dialog: Dialog): Promise<void> {
    if (dialog.type() !== "beforeunload") {
      if (desk.headless) await dialog.dismiss();
      return;
    }
    const leaves = this.sent || this.asked;
    await (leaves ? dialog.accept() : dialog.dismiss()).catch(() => {});
    if (!leaves) this.onClose();
  }

  private asksToOpen(url: string): void {
    const wanted = this.openHandler?.({
      url,
      frameName: "",
      features: "",
      disposition: "new-window",
      referrer: { url: this.url, policy: "strict-origin-when-cross-origin" },
    });
    if (wanted?.action !== "deny") unsupported("a window that a page opens by itself");
  }

  private async tell(message: WindowMessage): Promise<void> {
    const { cdp } = await this.opened;
    if (this.gone || !this.context) return;
    const text = JSON.stringify(message);
    const told: WindowMessage =
      text.length > PARCEL ? { kind: "parcel", id: leaveParcel(text) } : message;
    await cdp
      .send("Runtime.callFunctionOn", {
        executionContextId: this.context,
        functionDeclaration: `(message) => globalThis.${NAME}.receive(JSON.parse(message))`,
        arguments: [{ value: told === message ? text : JSON.stringify(told) }],
      })
      // The document it was meant for has gone.
      .catch(() => {});
  }

  private async writeState(cdp: CDPSession): Promise<void> {
    const before = this.stateScript;
    const { identifier } = await cdp.send("Page.addScriptToEvaluateOnNewDocument", {
      source: `Object.defineProperty(globalThis, "${NAME}State", { value: ${JSON.stringify(this.state)}, writable: true });`,
    });
    this.stateScript = identifier;
    if (before) {
      await cdp.send("Page.removeScriptToEvaluateOnNewDocument", { identifier: before });
    }
  }

  /** Tells the page, and every later document of it, how its window stands. */
  tellState(change: Partial<PageState>): void {
    this.state = { ...this.state, ...change, shortcuts };
    this.telling = this.telling
      .then(async () => {
        const { cdp } = await this.opened;
        await this.writeState(cdp);
        await this.tell({ kind: "state", state: this.state });
      })
      .catch(() => {});
  }

  /** The system's appearance changed. */
  followTheme(): void {
    this.opened
      .then(({ page }) => page.emulateMedia({ colorScheme: desk.dark ? "dark" : "light" }))
      .catch(() => {});
  }

  private destroyed(): void {
    if (this.gone) return;
    this.gone = true;
    all.delete(this);
    this.emit("destroyed", {});
  }

  send(channel: string, ...args: unknown[]): void {
    this.tell({ kind: "message", channel, args: encode(args) });
  }

  /** A file no page took: Chromium opens it in a page of its own, Electron in this one. */
  private dropped(page: Page, url: string): void {
    page.context().once("page", (beside) => void beside.close().catch(() => {}));
    if (allowed(this, "will-navigate", this.navigation(url, false), url)) this.loadURL(url);
  }

  loadURL(url: string): Promise<void> {
    this.loaded = this.go(url);
    // As in Electron, nobody needs to look at the outcome.
    this.loaded.catch(() => {});
    return this.loaded;
  }

  private async go(url: string): Promise<void> {
    const { cdp } = await this.opened;
    this.sent = true;
    try {
      const arrived = new Promise<void>((done) => this.once("did-finish-load", () => done()));
      const { errorText, loaderId } = await cdp.send("Page.navigate", { url });
      if (errorText) {
        const code = errorText.replace("net::", "");
        throw Object.assign(new Error(`${code} loading '${url}'`), { code, url });
      }
      // Without a loader the document is the same.
      if (loaderId) await arrived;
    } finally {
      this.sent = false;
    }
  }

  loadFile(path: string, { hash = "", search = "" } = {}): Promise<void> {
    const url = pathToFileURL(resolve(desk.root, path));
    return this.loadURL(Object.assign(url, { hash, search }).href);
  }

  reload(): void {
    this.sent = true;
    this.once("did-finish-load", () => {
      this.sent = false;
    });
    this.opened.then(({ cdp }) => cdp.send("Page.reload")).catch(() => {});
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    const { cdp } = await this.opened;
    await this.loaded.catch(() => {});
    const { result, exceptionDetails } = await cdp.send("Runtime.evaluate", {
      expression: code,
      awaitPromise: true,
      returnByValue: true,
      userGesture,
    });
    if (exceptionDetails) {
      throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    }
    return result.value;
  }

  setWindowOpenHandler(handler: OpenHandler): void {
    this.openHandler = handler;
  }

  getURL = () => this.url;
  getTitle = () => this.title;
  isDestroyed = () => this.gone;
}

interface Paused {
  requestId: string;
  request: { url: string; urlFragment?: string; method: string; headers: Record<string, string> };
  frameId: string;
  resourceType: string;
  redirectedRequestId?: string;
}

/** Lets a document's policy allow the loopback port exactly where it allows the scheme itself. */
function reachable(document: string): string {
  const origin = pages.loopback.split("/", 3).join("/");
  return document.replace(/connect-src[^;"]*/g, (sources) =>
    sources.replace(/\b([\w-]+):(?=\s|$)/g, (source, scheme) =>
      fetchable().includes(scheme) ? `${source} ${origin}` : source,
    ),
  );
}
