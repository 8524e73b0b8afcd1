import { readFileSync } from "node:fs";
import { resolve } from "node:path";
import { pathToFileURL } from "node:url";
import type { HandlerDetails, WebPreferences, WindowOpenHandlerResponse } from "electron";
import type { CDPSession, Dialog, Page } from "playwright-core";
import { decode, encode } from "./clone";
import { desk, surroundings } from "./desk";
import { type Frame, invoked, received } from "./ipc";
import type { PageMessage, PageState, WindowMessage } from "./page/messages";
import { type Held, holdRequests, letGo, refuse } from "./requests";
import { fetchable, loopback } from "./scheme";
import { type Session, session as sessions } from "./session";
import { allowed, Emitter, strict, unsupported } from "./strict";
import { Wire } from "./wire";

const EVENTS = [
  "context-menu",
  "did-finish-load",
  "did-start-navigation",
  "will-navigate",
  "will-redirect",
  "did-navigate",
  "did-navigate-in-page",
  "dom-ready",
  "destroyed",
  "before-input-event",
  "render-process-gone",
  "page-title-updated",
];

/** The global name by which a window reaches its page. */
const NAME = `desktop${Math.random().toString(36).slice(2)}`;

/** Where the pointer last was, as a page's own words for it. */
export const POINTER = `globalThis.${NAME}.pointer`;

const all = new Set<WebContents>();

let shortcuts: string[] = [];
let pressed: (keys: string) => void = () => {};
/** Pages let these keys go to the menu when they don't use them. */
export function followShortcuts(keys: string[], run: (keys: string) => void): void {
  shortcuts = keys;
  pressed = run;
  for (const contents of all) contents.tellState({ shortcuts });
}

interface Opened {
  page: Page;
  cdp: CDPSession;
}

type OpenHandler = (details: HandlerDetails) => WindowOpenHandlerResponse;

let lastId = 0;
export class WebContents extends Emitter {
  readonly id = ++lastId;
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
  private frameId = "";
  private readonly wire: Wire;
  private openHandler: OpenHandler | undefined;
  /** A mouse's side button, which is the window's to tell. */
  onCommand: (command: string) => void = () => {};
  /** On a screen the person gives and takes the focus, and closes windows. */
  onFocus: (has: boolean) => void = () => {};
  onClose: () => void = () => {};
  /** The page is being made. */
  onOpen: () => void = () => {};
  private opening: Promise<Opened> | undefined;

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
    this.wire = new Wire(
      {
        name: NAME,
        onScreen: !desk.headless,
        mac: surroundings.platform === "darwin",
        // Whoever knows this address can ask what the application's own pages can.
        loopback: this.session.answersSchemes ? loopback().replace("*", `w${this.id}-*`) : "",
        schemes: this.session.answersSchemes ? fetchable() : [],
      },
      preferences.preload && readFileSync(preferences.preload, "utf8"),
      (message, answer) => this.heard(message, answer),
    );
    this.wire.stand({ shortcuts });
    all.add(this);
  }

  /** As in Electron, a window gets its page only when it is first sent somewhere. */
  private get opened(): Promise<Opened> {
    if (!this.opening) {
      this.opening = this.open();
      this.opening.catch((error: unknown) => {
        if (!this.gone) console.error("A window could not be opened:", error);
      });
      this.onOpen();
    }
    return this.opening;
  }

  /** Does something with the page, unless there is none yet. */
  with(act: (opened: Opened) => unknown): void {
    this.opening?.then(act).catch(() => {});
  }

  close(): void {
    const closed = this.opening?.then(({ page }) => page.close()) ?? Promise.resolve();
    closed.catch(() => {}).then(() => this.destroyed());
  }

  private async open() {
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
      const text = message.text();
      // Chromium's own words for a window that closes untouched, and for each answer that fails or
      // never comes: the page itself says what that means.
      if (/'beforeunload'|^Failed to load resource/.test(text)) return;
      if (message.type() === "error") console.error(`${this.url}: ${text}`);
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
    cdp.on("Fetch.requestPaused", (held) => this.requested(cdp, held));
    await Promise.all([
      page.emulateMedia({ colorScheme: desk.dark ? "dark" : "light" }),
      cdp.send("Page.enable"),
      // Windows on a screen have their real focus.
      cdp.send("Emulation.setFocusEmulationEnabled", { enabled: desk.headless }),
      this.wire.attach(cdp),
      holdRequests(cdp),
    ]);
    this.frameId = (await cdp.send("Page.getFrameTree")).frameTree.frame.id;
    return { page, cdp };
  }

  private navigation(url: string, isSameDocument: boolean) {
    return { url, isSameDocument, isMainFrame: true, frame: this.mainFrame };
  }

  /** Asks the shell before a page leaves, then lets the request go its way. */
  private async requested(cdp: CDPSession, held: Held): Promise<void> {
    const { request, frameId, resourceType, redirectedRequestId } = held;
    if (frameId === this.frameId && resourceType === "Document") {
      const url = request.url + (request.urlFragment ?? "");
      const details = this.navigation(url, false);
      if (redirectedRequestId) {
        if (allowed(this, "will-redirect", details, url, false, true))
          await letGo(cdp, held, this.session.answersSchemes);
        else await refuse(cdp, held, "Aborted");
        return;
      }
      this.emit("did-start-navigation", details, url, false, true);
      // A reload that no page asked for comes from a driving program or the developer tools.
      const asks = !this.sent && (this.asked || url !== this.url);
      this.asked = false;
      if (asks && !allowed(this, "will-navigate", details, url)) {
        await refuse(cdp, held, "Aborted");
        return;
      }
    }
    await letGo(cdp, held, this.session.answersSchemes);
  }

  private async heard(
    message: PageMessage,
    answer: (message: WindowMessage) => Promise<void>,
  ): Promise<void> {
    if (message.kind === "invoke") {
      const done = await invoked(this, message.channel, decode(message.args) as unknown[]);
      await answer({ kind: "answer", id: message.id, ...done });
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
    } else if (message.kind === "edit") {
      const { hasSelection } = message;
      const editFlags = { canCut: hasSelection, canCopy: hasSelection, canPaste: true };
      this.emit("context-menu", {}, { isEditable: true, editFlags });
    } else if (message.kind === "files") {
      const paths = await this.wire.pathsOf(message.id, message.count);
      await answer({ kind: "paths", id: message.id, paths });
    }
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

  /** Tells the page, and every later document of it, how its window stands. */
  tellState(change: Partial<PageState>): void {
    this.wire.stand(change);
  }

  /** The system's appearance changed. */
  followTheme(): void {
    this.with(({ page }) => page.emulateMedia({ colorScheme: desk.dark ? "dark" : "light" }));
  }

  private destroyed(): void {
    if (this.gone) return;
    this.gone = true;
    all.delete(this);
    this.emit("destroyed", {});
  }

  send(channel: string, ...args: unknown[]): void {
    this.wire.tell({ kind: "message", channel, args: encode(args) });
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
    // As in Electron, a "%" in the path stands for itself and is read as the start of a code.
    return this.loadURL(Object.assign(url, { hash, search }).href.replaceAll("%25", "%"));
  }

  reload(): void {
    this.sent = true;
    this.once("did-finish-load", () => {
      this.sent = false;
    });
    this.with(({ cdp }) => cdp.send("Page.reload"));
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

  private edit(command: string): void {
    this.executeJavaScript(`document.execCommand("${command}")`, true).catch(() => {});
  }
  undo = (): void => this.edit("undo");
  redo = (): void => this.edit("redo");

  setWindowOpenHandler(handler: OpenHandler): void {
    this.openHandler = handler;
  }

  getURL = () => this.url;
  getTitle = () => this.title;
  isDestroyed = () => this.gone;
}
