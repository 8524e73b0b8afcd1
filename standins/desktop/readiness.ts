import { readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { BrowserWindow } from "electron";

const pause = () => new Promise((done) => setTimeout(done, 25));

/** An application that starts hidden opens no main window: after this it can be driven all the same. */
const HIDDEN_MS = 5000;
/** So can one whose page draws nothing. */
const BLANK_MS = 120_000;
/**
 * The server program may be missing: the window can be driven without it. For one that comes late its
 * page would start anew in the middle of a test.
 */
const SERVER_MS = 90_000;

/** The address may be that of an earlier run, which another program has taken since. */
async function answers(server: string, token: string): Promise<boolean> {
  try {
    const answer = await fetch(`${server}/quarn.v1.PrinterService/ListPrinters`, {
      method: "POST",
      headers: { authorization: `Bearer ${token}`, "content-type": "application/json" },
      body: "{}",
      signal: AbortSignal.timeout(2000),
    });
    await answer.body?.cancel();
    return answer.ok;
  } catch {
    return false;
  }
}

const settingsIn = (data: string) => JSON.parse(readFileSync(join(data, "config.json"), "utf8"));

/** The token of the quarn in use; empty where there is none. */
export function tokenIn(data: string): string {
  try {
    return settingsIn(data).token ?? "";
  } catch {
    return "";
  }
}

/** The server the settings name, once it runs; empty on a computer that uses none. */
export async function serverOf(data: string): Promise<string> {
  const until = Date.now() + SERVER_MS;
  while (Date.now() < until) {
    try {
      const { account, hosting, server, token } = settingsIn(data);
      // Of an account's server only the application knows the token.
      if (account || (!server && hosting === false)) return server;
      if (server && token && (await answers(server, token))) return server;
    } catch {
      return "";
    }
    await pause();
  }
  return "";
}

/** The window shows its page, which was made after the last change that has it start anew. */
async function drawn({ webContents }: BrowserWindow, changed: number): Promise<boolean> {
  const address = webContents.getURL();
  if (!address.includes("#")) return false;
  const [since, how]: [number, string?] = await webContents
    .executeJavaScript(
      `[(document.querySelector("#app") ?? document.body).firstElementChild ? performance.timeOrigin : 0,
        performance.getEntriesByType("navigation")[0]?.type]`,
    )
    .catch(() => [0]);
  // One that was late is newer than the change, and is told to start anew all the same.
  const isLast = !changed || !address.endsWith("#window") || how === "reload";
  return since > 0 && since >= changed && isLast;
}

/**
 * Every window can be driven, also the tray's, which is made last and shown later. Pages start anew with
 * another quarn than that of the token `before`, and follow the same one to another address.
 */
export async function windowsDrawn(data: string, before: string): Promise<void> {
  const began = Date.now();
  for (;;) {
    const windows = BrowserWindow.getAllWindows();
    const opened = windows.some((window) => window.isVisible());
    const waited = Date.now() - began;
    const isOther = tokenIn(data) !== before;
    const file = statSync(join(data, "config.json"), { throwIfNoEntry: false });
    const changed = (isOther && file?.mtimeMs) || 0;
    const all = await Promise.all(windows.map((one) => drawn(one, changed)));
    if (windows.length > 1 && all.every(Boolean) && (opened || waited > HIDDEN_MS)) return;
    if (waited > BLANK_MS) return;
    await pause();
  }
}
