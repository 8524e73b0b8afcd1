/*
 * Runs serve and a window from makePage against a mocked electron that keeps the handlers by
 * channel and notes the addresses opened outside. Both tests share the one window and play
 * electron's part: they call the kept handlers and emit the window's events themselves.
 */
import type { EventEmitter as Emitter } from "node:events";
import { expect, test, vi } from "vitest";
import { makePage } from "./page-windows";
import { type Served, serve } from "./serve";

type Handler = (event: object, ...args: unknown[]) => unknown;
/**
 * Hoisted because the mock's factory uses it, and that may run before this module's other
 * variables exist.
 */
const ipc = vi.hoisted(() => ({ handlers: new Map<string, Handler>(), opened: [] as string[] }));

vi.mock("electron", async () => {
  const { EventEmitter } = await import("node:events");
  const take = (channel: string, handler: Handler) => ipc.handlers.set(channel, handler);
  class BrowserWindow extends EventEmitter {
    webContents = Object.assign(new EventEmitter(), {
      // Kept as a listener for "open", so that a test can call it with emit; what it returns is
      // lost.
      setWindowOpenHandler(this: Emitter, handler: () => void) {
        this.on("open", handler);
      },
    });
  }
  return {
    app: { getAppPath: () => "/app" },
    BrowserWindow,
    ipcMain: { handle: take, on: take },
    shell: { openExternal: async (address: string) => ipc.opened.push(address) },
  };
});
vi.mock("./forwarding/scheme", () => ({ endStreams: () => {} }));

const page = "pages://quarn/index.html#window";
/**
 * None may pass for the page. The second differs from it only by an empty query, so a near match
 * is not enough.
 */
const ELSEWHERE = [
  "pages://quarn/assets/index.js",
  "pages://quarn/index.html?#window",
  "file:///home/me/dropped.html",
  "about:blank",
  "https://example.com",
];
const { window } = makePage("window", {});

test("only our own document in our own window is heard", async () => {
  const quit = vi.fn();
  // The other channels get no function, which does no harm until one of them is called.
  serve({ places: () => [] } as unknown as Served<never>, { quit } as unknown as Served<never>);
  const send = (channel: string, sender: unknown, senderFrame: object | null) =>
    ipc.handlers.get(channel)?.({ sender, senderFrame });

  const ours = { url: page, parent: null };
  expect(send("quarn:places", window.webContents, ours)).toEqual([]);
  await send("quarn:quit", window.webContents, ours);
  expect(quit).toHaveBeenCalledOnce();

  const strangers: [unknown, object | null][] = [
    [{}, ours],
    [window.webContents, null],
    [window.webContents, { url: page, parent: {} }],
    ...ELSEWHERE.map((url): [unknown, object] => [window.webContents, { url, parent: null }]),
  ];
  // A stranger's request throws, while its message is dropped without a word, so the count of
  // quits must stay at one.
  for (const [sender, frame] of strangers) {
    expect(() => send("quarn:places", sender, frame)).toThrow("Only quarn's own pages");
    await send("quarn:quit", sender, frame);
  }
  expect(quit).toHaveBeenCalledOnce();
});

test("a window stays on our document, and only the web's own addresses leave it", () => {
  const stays = (url: string) => {
    const event = { url, preventDefault: vi.fn() };
    window.webContents.emit("will-navigate" as never, event as never);
    return event.preventDefault.mock.calls.length > 0;
  };
  // What is left after the filter are the addresses whose navigation was prevented; the page
  // itself is not among them.
  expect([page, ...ELSEWHERE].filter(stays)).toEqual(ELSEWHERE);
  for (const url of ["https://example.com", "http://example.com", "file:///bin/sh"]) {
    window.webContents.emit("open" as never, { url } as never);
  }
  expect(ipc.opened).toEqual(["https://example.com"]);
});
