/*
 * Plays Electron's BrowserWindow over a WebContents: the window keeps its own bounds, visibility,
 * focus and title, and emits the events an application listens for. The set of windows and the one
 * focused are shared by the module. Showing, hiding and minimizing run through stands, sizes and
 * positions through setBounds, and every change of focus through giveFocus. An end runs from close
 * over closes and destroy to the contents, whose "destroyed" event brings ended, where the window
 * leaves the set.
 */
import type { BrowserWindowConstructorOptions, Rectangle } from "electron";
import { WebContents } from "./contents";
import { appear, place } from "./on-screen";
import { allowed, checkOptions, Emitter, unsupported } from "./strict";

const EVENTS = [
  "close",
  "closed",
  "blur",
  "focus",
  "show",
  "hide",
  "minimize",
  "restore",
  "move",
  "resize",
  "enter-full-screen",
  "leave-full-screen",
  "ready-to-show",
  "page-title-updated",
  "app-command",
];

/** Looks and habits of the system's frame, which are not drawn here, stand with those followed. */
const OPTIONS = [
  "width",
  "height",
  "x",
  "y",
  "minWidth",
  "minHeight",
  "maxWidth",
  "maxHeight",
  "show",
  "title",
  "type",
  "webPreferences",
  "backgroundColor",
  "frame",
  "transparent",
  "resizable",
  "movable",
  "minimizable",
  "maximizable",
  "closable",
  "fullscreenable",
  "skipTaskbar",
  "alwaysOnTop",
  "autoHideMenuBar",
  "titleBarStyle",
  "trafficLightPosition",
  "vibrancy",
  "visualEffectState",
  "hasShadow",
  "roundedCorners",
  "icon",
];
const PREFERENCES = [
  "preload",
  "sandbox",
  "contextIsolation",
  "nodeIntegration",
  "backgroundThrottling",
  "session",
  "partition",
  "devTools",
  "spellcheck",
  "webSecurity",
];

const windows = new Set<BrowserWindow>();
let focused: BrowserWindow | undefined;

function giveFocus(to: BrowserWindow | undefined): void {
  if (focused === to) return;
  const before = focused;
  // Changes before either window is told, since focusChanged reads it to choose between blur and
  // focus. The old window hears first.
  focused = to;
  before?.focusChanged();
  to?.focusChanged();
}

let lastId = 0;

export class BrowserWindow extends Emitter {
  readonly id = ++lastId;
  readonly webContents: WebContents;
  private shown: boolean;
  private minimized = false;
  private full = false;
  private gone = false;
  private bounds: Rectangle;
  private title: string;
  private background: string;
  private onTop: boolean;
  private everywhere = false;

  constructor(private readonly options: BrowserWindowConstructorOptions = {}) {
    super("BrowserWindow", EVENTS);
    const { webPreferences: preferences = {} } = options;
    checkOptions("BrowserWindow", options, OPTIONS);
    checkOptions("webPreferences", preferences, PREFERENCES);
    if (preferences.nodeIntegration) unsupported("nodeIntegration");
    // Left out, these three pass; only an explicit false is unsupported.
    if (preferences.contextIsolation === false) unsupported("contextIsolation: false");
    if (preferences.sandbox === false) unsupported("sandbox: false");
    if (preferences.webSecurity === false) unsupported("webSecurity: false");
    const { x = 100, y = 100, width = 800, height = 600 } = options;
    this.bounds = this.within({ x, y, width, height });
    this.title = options.title ?? "";
    this.background = options.backgroundColor ?? "#ffffff";
    this.onTop = options.alwaysOnTop ?? false;
    this.shown = options.show !== false;
    this.webContents = new WebContents(preferences);
    this.webContents.on("destroyed", () => this.ended());
    // A window already shown does not emit ready-to-show; one made with show: false does so at
    // each load that finishes while it is still hidden.
    this.webContents.on("did-finish-load", () => {
      if (!this.shown) this.emit("ready-to-show", {});
    });
    // The window takes the page's title only when allowed returns true; otherwise the old one
    // stays.
    this.webContents.on("page-title-updated", (_event: unknown, title: string, set: boolean) => {
      if (allowed(this, "page-title-updated", {}, title, set)) this.title = title;
    });
    this.webContents.onCommand = (command) => this.emit("app-command", {}, command);
    this.webContents.onFocus = (has) => {
      if (!has) return this.blur();
      // On a screen the person may bring back a window that was made small.
      this.stands(true, false, this.minimized ? "restore" : "show");
      // Must follow stands, as focus passes over a window that is hidden or minimized.
      this.focus();
    };
    this.webContents.onClose = () => this.close();
    this.webContents.onOpen = () => {
      this.place();
      this.appear();
    };
    windows.add(this);
    // Comes last, because telling the focus already uses webContents. Listeners that the caller
    // adds afterwards do not hear this first focus.
    if (this.shown) giveFocus(this);
  }

  static getAllWindows = (): BrowserWindow[] => [...windows];
  static getFocusedWindow = (): BrowserWindow | null => focused ?? null;
  static fromWebContents = (contents: WebContents): BrowserWindow | null =>
    [...windows].find((window) => window.webContents === contents) ?? null;
  static fromId = (id: number): BrowserWindow | null =>
    [...windows].find((window) => window.id === id) ?? null;

  /**
   * Fractions are cut toward zero, and the maximum is applied after the minimum, so it wins if
   * they conflict. With minWidth 400, a width of 300.7 becomes 400 and one of 512.9 becomes 512.
   */
  private within(bounds: Rectangle): Rectangle {
    const { minWidth = 0, minHeight = 0, maxWidth = Infinity, maxHeight = Infinity } = this.options;
    return {
      x: Math.trunc(bounds.x),
      y: Math.trunc(bounds.y),
      width: Math.trunc(Math.min(Math.max(bounds.width, minWidth), maxWidth)),
      height: Math.trunc(Math.min(Math.max(bounds.height, minHeight), maxHeight)),
    };
  }

  private get standing() {
    // A minimized window is not visible in this sense, although isVisible gives true for it.
    return { bounds: this.bounds, visible: this.shown && !this.minimized };
  }

  private place(): void {
    this.webContents.with((opened) => place(opened, this.standing));
  }

  private appear(): void {
    this.webContents.with((opened) => appear(opened, this.standing));
  }

  private ended(): void {
    if (this.gone) return;
    // Set first, so that focusChanged stays silent: a window that ends with the focus emits closed
    // but no blur.
    this.gone = true;
    windows.delete(this);
    giveFocus(focused === this ? undefined : focused);
    this.emit("closed");
    // Counted after closed is emitted, so a listener that opens another window there keeps
    // onAllClosed from running.
    if (!windows.size) BrowserWindow.onAllClosed();
  }

  /** What the application does once its last window has gone. */
  static onAllClosed: () => void = () => {};

  /** The focus came or went. */
  focusChanged(): void {
    if (this.gone) return;
    this.webContents.tellState({ focused: this.isFocused() });
    this.emit(this.isFocused() ? "focus" : "blur", {});
  }

  private stands(shown: boolean, minimized: boolean, event: string): void {
    if (this.shown === shown && this.minimized === minimized) return;
    this.shown = shown;
    this.minimized = minimized;
    this.webContents.tellState({ visible: shown && !minimized });
    this.appear();
    this.emit(event, {});
    // The focus goes after the event, so hiding a focused window emits hide and then blur.
    if (focused === this && (!shown || minimized)) giveFocus(undefined);
  }

  show(): void {
    this.showInactive();
    this.focus();
  }
  showInactive(): void {
    this.stands(true, false, "show");
  }
  hide(): void {
    this.stands(false, this.minimized, "hide");
  }
  minimize(): void {
    this.stands(true, true, "minimize");
  }
  restore(): void {
    // A window that is hidden but not minimized stays hidden here, and focus then does nothing.
    if (this.minimized) this.stands(true, false, "restore");
    this.focus();
  }
  focus(): void {
    if (this.shown && !this.minimized) giveFocus(this);
  }
  blur(): void {
    if (focused === this) giveFocus(undefined);
  }
  /** A window as large as its screen changes at once, and tells it a moment later. */
  setFullScreen(full: boolean): void {
    if (this.full === full) return;
    this.full = full;
    // isFullScreen has the new value before the event. Turning it on and off in one go still emits
    // both events, in that order.
    setImmediate(() => this.emit(full ? "enter-full-screen" : "leave-full-screen", {}));
  }
  isFullScreen = (): boolean => this.full;
  isVisible = (): boolean => this.shown;
  isMinimized = (): boolean => this.minimized;
  isFocused = (): boolean => focused === this;
  isDestroyed = (): boolean => this.gone;

  close(): void {
    this.closes();
  }
  /** Asks the window to close and tells whether it does. */
  closes(): boolean {
    // One already gone counts as closed, and no listener is asked.
    if (this.gone) return true;
    if (!allowed(this, "close")) return false;
    this.destroy();
    return true;
  }
  destroy(): void {
    // Goes past the question that closes asks. The window counts as gone only when the contents
    // emit destroyed.
    this.webContents.close();
  }

  /**
   * A copy, so that a caller who changes it does not alter the window's own bounds.
   */
  getBounds = (): Rectangle => ({ ...this.bounds });
  setBounds(bounds: Partial<Rectangle>): void {
    const before = this.bounds;
    // Sides left out keep their value, and the comparison below uses the limited result. On an 800
    // by 600 window { width: 900 } places once and emits resize but no move; a width cut back to
    // 800 by a maximum emits nothing.
    this.bounds = this.within({ ...before, ...bounds });
    const { x, y, width, height } = this.bounds;
    const resized = width !== before.width || height !== before.height;
    const moved = x !== before.x || y !== before.y;
    if (resized || moved) this.place();
    if (resized) this.emit("resize", {});
    if (moved) this.emit("move", {});
  }
  getSize = (): number[] => [this.bounds.width, this.bounds.height];
  setSize = (width: number, height: number): void => this.setBounds({ width, height });
  getPosition = (): number[] => [this.bounds.x, this.bounds.y];
  setPosition = (x: number, y: number): void => this.setBounds({ x, y });
  getTitle = (): string => this.title;
  setTitle(title: string): void {
    this.title = title;
  }
  getBackgroundColor = (): string => this.background;
  setBackgroundColor(color: string): void {
    this.background = color;
  }
  isAlwaysOnTop = (): boolean => this.onTop;
  setAlwaysOnTop(onTop: boolean): void {
    this.onTop = onTop;
  }
  /** There is one workspace here. */
  setVisibleOnAllWorkspaces(everywhere: boolean): void {
    this.everywhere = everywhere;
  }
  isVisibleOnAllWorkspaces = (): boolean => this.everywhere;

  loadURL = (url: string): Promise<void> => this.webContents.loadURL(url);
  loadFile = (path: string, options: { hash?: string; search?: string } = {}): Promise<void> =>
    this.webContents.loadFile(path, options);
  reload = (): void => this.webContents.reload();
}
