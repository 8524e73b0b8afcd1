import { readFileSync } from "node:fs";
import { connect } from "node:net";
import { join } from "node:path";
import { BrowserWindow } from "./window";

const pause = () => new Promise((done) => setTimeout(done, 25));

/** An application that starts hidden opens no main window: after this it can be driven all the same. */
const HIDDEN_MS = 5000;
/** The server program may be missing: the window can be driven without it. */
const SERVER_MS = 20_000;

export async function windowOpened(): Promise<void> {
  const until = Date.now() + HIDDEN_MS;
  const isOpen = (window: BrowserWindow) =>
    window.isVisible() && window.webContents.getURL().endsWith("#window");
  while (Date.now() < until && !BrowserWindow.getAllWindows().some(isOpen)) await pause();
}

function answers(server: string): Promise<boolean> {
  const { hostname, port, protocol } = new URL(server);
  return new Promise((resolve) => {
    const socket = connect(Number(port) || (protocol === "https:" ? 443 : 80), hostname);
    const settle = (open: boolean) => {
      socket.destroy();
      resolve(open);
    };
    socket.once("connect", () => settle(true));
    socket.once("error", () => settle(false));
  });
}

/** The server the settings name, once it runs; empty on a computer that uses none. */
export async function serverOf(data: string): Promise<string> {
  const until = Date.now() + SERVER_MS;
  while (Date.now() < until) {
    try {
      const { hosting, server, token } = JSON.parse(
        readFileSync(join(data, "config.json"), "utf8"),
      );
      if (!server && hosting === false) return "";
      // The address may be that of an earlier run.
      if (server && token && (await answers(server))) return server;
    } catch {
      return "";
    }
    await pause();
  }
  return "";
}
