import { type BrowserWindow, ipcMain } from "electron";
import type { Messages, Requests } from "../bridge/bridge";
import { messages, requests } from "../bridge/channels";
import { fileTrouble } from "./file-trouble";
import { senderWindow } from "./page-windows";

// biome-ignore lint/suspicious/noExplicitAny: matches every function there is
type Operation = (...args: any[]) => unknown;

/** How the shell does what the pages ask. `this` is the window that asked. */
export type Served<Operations extends Record<keyof Operations, Operation>> = {
  [Name in keyof Operations]: (
    this: BrowserWindow,
    ...args: Parameters<Operations[Name]>
  ) => ReturnType<Operations[Name]> | Awaited<ReturnType<Operations[Name]>>;
};

/** Puts every operation on its channel. Only our own pages are heard. */
export function serve(answers: Served<Requests>, actions: Served<Messages>) {
  for (const [name, channel] of Object.entries(requests)) {
    const answer = answers[name as keyof Requests] as Operation;
    ipcMain.handle(channel, (event, ...args) => {
      const asker = senderWindow(event);
      if (!asker) throw new Error("Only quarn's own pages may ask this.");
      const given = answer.apply(asker, args);
      return given instanceof Promise ? given.catch(inPlainWords) : given;
    });
  }
  for (const [name, channel] of Object.entries(messages)) {
    const act = actions[name as keyof Messages] as Operation;
    ipcMain.on(channel, async (event, ...args) => {
      const asker = senderWindow(event);
      if (!asker) return;
      try {
        await act.apply(asker, args);
      } catch (error) {
        console.error(`${channel}:`, error);
      }
    });
  }
}

/** The system and the protocol put an error's kind before its message, and people read that. */
function inPlainWords(error: unknown): never {
  // Known by its field: at the start the protocol's code is not there yet.
  const { rawMessage } = Object(error);
  const words = fileTrouble(error) ?? rawMessage;
  throw typeof words === "string" ? new Error(words) : error;
}
