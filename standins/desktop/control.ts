import { createServer } from "node:http";
import { json } from "node:stream/consumers";
import { listen } from "../listen";
import { giveAnswer, isAsked } from "./answers";
import { app } from "./app";
import { desk, surroundings, takeCalls } from "./desk";
import { Menu } from "./menu";
import { touchNotification } from "./notification";
import { nativeTheme, powerMonitor } from "./system";
import { Tray } from "./tray";
import { updater } from "./updater";
import { BrowserWindow } from "./window";

// biome-ignore lint/suspicious/noExplicitAny: a driving program's words, checked where they are used
type Action = Record<string, any>;

const nameOf = (window: BrowserWindow) => window.webContents.getURL().split("#")[1] ?? "";

function windowOf(page: string): BrowserWindow {
  const found = BrowserWindow.getAllWindows().find((window) => nameOf(window) === page);
  if (!found) throw new Error(`There is no window with the page "${page}".`);
  return found;
}

const ON_DESK = ["idle", "dark", "accent", "sealing", "links", "trayBounds", "workArea"];

function set({ do: _, ...values }: Action): void {
  for (const [key, value] of Object.entries(values)) {
    if (key === "platform" || key === "packaged") Object.assign(surroundings, { [key]: value });
    else if (ON_DESK.includes(key)) Object.assign(desk, { [key]: value });
    else throw new Error(`The desktop has no "${key}" to set.`);
  }
  if ("dark" in values) {
    for (const window of BrowserWindow.getAllWindows()) window.webContents.followTheme();
    nativeTheme.emit("updated", {});
  }
}

function choose(menu: Menu | null | undefined, path: string): void {
  const item = menu?.find(path);
  if (!item) throw new Error(`There is no menu item "${path}".`);
  if (!item.enabled) throw new Error(`The menu item "${path}" cannot be chosen now.`);
  item.click();
}

/** What a program that drives the application can have the person or the system do. */
const ACTIONS: Record<string, (action: Action) => unknown> = {
  answer: ({ dialog, value }) => {
    if (!isAsked(dialog)) throw new Error(`No dialog is a "${dialog}".`);
    giveAnswer(dialog, value);
  },
  calls: takeCalls,
  menu: ({ item }) => choose(Menu.getApplicationMenu(), item),
  tray({ event, item }) {
    const { current } = Tray;
    if (!current) throw new Error("There is no tray icon.");
    if (item) choose(current.menu, item);
    else current.pressed(event ?? "click");
  },
  notification: ({ event, index }) => touchNotification(event ?? "click", index ?? 0),
  window: () =>
    BrowserWindow.getAllWindows().map((window) => ({
      page: nameOf(window),
      title: window.getTitle(),
      visible: window.isVisible(),
      focused: window.isFocused(),
      minimised: window.isMinimized(),
      bounds: window.getBounds(),
    })),
  focus: ({ page }) => windowOf(page).focus(),
  blur: ({ page }) => windowOf(page).blur(),
  hide: ({ page }) => windowOf(page).hide(),
  close: ({ page }) => windowOf(page).close(),
  /** A click on the dock's icon, or a file or link opened through the system. */
  app({ event, value }) {
    if (!["activate", "open-url", "open-file"].includes(event)) {
      throw new Error(`The system tells the application of no "${event}".`);
    }
    app.emit(event, { preventDefault() {} }, value);
  },
  update: ({ event, version }) => updater.tell(event, version),
  set,
  /** The computer has slept. */
  wake: () => powerMonitor.emit("resume"),
  advance: ({ ms }) => surroundings.clock.advance(ms),
};

/** Opens the port by which a program drives the desktop, and gives its address. */
export async function openControl(secret: string): Promise<string> {
  const server = createServer(async (request, response) => {
    const reply = (status: number, answer: unknown) => {
      response.writeHead(status, { "content-type": "application/json" });
      response.end(JSON.stringify(answer ?? null));
    };
    if (request.method !== "POST" || request.headers.authorization !== `Bearer ${secret}`) {
      reply(403, { error: "This needs the secret." });
      return;
    }
    try {
      const action = (await json(request)) as Action;
      const run = ACTIONS[action.do];
      if (!run) throw new Error(`The desktop cannot do "${action.do}".`);
      reply(200, await run(action));
    } catch (error) {
      reply(400, { error: error instanceof Error ? error.message : String(error) });
    }
  });
  return `http://127.0.0.1:${await listen(server)}`;
}
