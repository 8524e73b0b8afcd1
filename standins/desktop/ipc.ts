/*
 * Keeps the main process's side of the channels in two module-level maps: one handler per channel
 * for requests, and a list per channel for one-way messages. A request goes through its handler
 * and comes back as encoded text or as an error text, so the returned promise does not reject for
 * a failing handler. A one-way message runs its listeners in the order they were added and gives
 * nothing back.
 */
import { encode } from "./clone";
import { strict } from "./strict";

/** What a handler may read of the frame that speaks to it. */
export interface Frame {
  readonly url: string;
  readonly origin: string;
  readonly parent: null;
  readonly top: Frame;
}

interface Sender {
  mainFrame: Frame;
  send(channel: string, ...args: unknown[]): void;
}

interface Event {
  type: "frame";
  sender: Sender;
  senderFrame: Frame;
}

type Handler = (event: Event, ...args: unknown[]) => unknown;

const handlers = new Map<string, Handler>();
const listeners = new Map<string, Handler[]>();

const event = (sender: Sender): Event =>
  strict("event", { type: "frame", sender, senderFrame: sender.mainFrame });

export const ipcMain = strict("ipcMain", {
  handle(channel: string, handler: Handler) {
    if (handlers.has(channel)) {
      throw new Error(`Attempted to register a second handler for '${channel}'`);
    }
    handlers.set(channel, handler);
  },
  removeHandler(channel: string) {
    handlers.delete(channel);
  },
  on(channel: string, listener: Handler) {
    // A new array takes the old one's place, so a listener that adds or removes listeners does not
    // disturb a loop already running in received.
    listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
  },
  removeListener(channel: string, listener: Handler) {
    listeners.set(
      channel,
      (listeners.get(channel) ?? []).filter((one) => one !== listener),
    );
  },
});

/** A page's request; its failure is worded as Electron words it. */
export async function invoked(
  sender: Sender,
  channel: string,
  args: unknown[],
): Promise<{ value: string } | { error: string }> {
  try {
    const handler = handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    // Awaiting inside the try turns a handler's rejected promise into an error answer too.
    return { value: encode(await handler(event(sender), ...args)) };
  } catch (error) {
    return { error: `Error invoking remote method '${channel}': ${error}` };
  }
}

export function received(sender: Sender, channel: string, args: unknown[]): void {
  for (const listener of listeners.get(channel) ?? []) listener(event(sender), ...args);
}
