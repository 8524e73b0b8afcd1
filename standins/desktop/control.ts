import { once } from "node:events";
import { createServer } from "node:http";
import { json } from "node:stream/consumers";
import { app, BrowserWindow, Menu, powerMonitor } from "electron";
import { listen } from "../listen";
import { type Asked, giveAnswer } from "./answers";
import { desk, surroundings, takeCalls } from "./desk";
import { choose } from "./menus";
import { ClickableTray } from "./system";
import { updater } from "./updater";

/** What a test says; each action takes some of it. */
interface Action {
  do: string;
  dialog: Asked;
  value: unknown;
  item: string;
  page: string;
  event: string;
  version: string;
  ms: number;
}

/** How long the application may take to end by itself. */
const END_MS = 3000;

const pageOf = (window: BrowserWindow) => window.webContents.getURL().split("#")[1] ?? "";

function windowOf(page: string): BrowserWindow {
  const found = BrowserWindow.getAllWindows().find((window) => pageOf(window) === page);
  if (!found) throw new Error(`There is no window with the page "${page}".`);
  return found;
}

/** The press on the icon takes the focus from the panel, which hides it just before the click comes. */
async function leavePanel() {
  const focused = BrowserWindow.getFocusedWindow();
  if (!focused || pageOf(focused) !== "panel") return;
  const hidden = once(focused, "hide");
  focused.blur();
  await hidden;
}

function end() {
  app.quit();
  // Asked from outside, it ends even when a window stays open.
  setTimeout(() => app.exit(1), END_MS).unref();
}

/** What a test can have the person or the system do. */
const ACTIONS: Record<string, (action: Action) => unknown> = {
  answer: ({ dialog, value }) => giveAnswer(dialog, value),
  calls: takeCalls,
  menu: ({ item }) => choose(Menu.getApplicationMenu(), item),
  async tray({ item }) {
    const { current } = ClickableTray;
    if (!current) throw new Error("There is no tray icon.");
    if (item) return choose(current.menu, item);
    await leavePanel();
    current.emit("click", {}, current.getBounds());
  },
  window: () =>
    BrowserWindow.getAllWindows().map((window) => ({
      page: pageOf(window),
      visible: window.isVisible(),
      focused: window.isFocused(),
      minimised: window.isMinimized(),
      bounds: window.getBounds(),
    })),
  close: ({ page }) => windowOf(page).close(),
  /** The side buttons of a mouse, "backward" and "forward". */
  side: ({ event }) => windowOf("window").emit("app-command", {}, `browser-${event}`),
  /** Windows is about to end the person's session. */
  session: () => windowOf("window").emit("query-session-end", { preventDefault() {} }),
  /** A file or link that is opened through the system. */
  app: ({ event, value }) => app.emit(event, { preventDefault() {} }, value),
  update: ({ version }) => updater.downloaded(version),
  set({ do: _, ...values }) {
    const unknown = Object.keys(values).find((key) => !(key in desk));
    if (unknown) throw new Error(`The desktop has no "${unknown}" to set.`);
    Object.assign(desk, values);
  },
  /** The computer has slept. */
  wake: () => powerMonitor.emit("resume"),
  advance: ({ ms }) => surroundings.clock.advance(ms),
  end,
};

/** Opens the port by which a test drives the desktop, and gives its address. */
export async function openControl(secret: string): Promise<string> {
  const server = createServer(async (request, response) => {
    const reply = (status: number, answer: unknown) => {
      response.writeHead(status, { "content-type": "application/json" });
      response.end(JSON.stringify(answer ?? null));
    };
    if (request.headers.authorization !== `Bearer ${secret}`) {
      return reply(403, "This needs the secret.");
    }
    try {
      const action = (await json(request)) as Action;
      const run = ACTIONS[action.do];
      if (!run) throw new Error(`The desktop cannot do "${action.do}".`);
      reply(200, await run(action));
    } catch (error) {
      reply(400, String(error));
    }
  });
  return `http://127.0.0.1:${await listen(server)}`;
}
