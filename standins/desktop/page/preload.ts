/*
 * Runs a preload function with a require that knows only "electron", and connects what it offers
 * to the window. A request is stored under a fresh number until the answer with that number
 * settles its promise; one-way messages are handed to listeners by channel. What the preload
 * exposes is copied or wrapped before the page gets it.
 */
import type { Link } from "./messages";

type Preload = (require: (name: string) => unknown, module: object, exports: object) => void;

/** Runs the preload script with what Electron gives a sandboxed one. */
export function runPreload(
  { tell, take }: Link,
  pathOf: (file: File) => string,
  encode: (value: unknown) => string,
  decode: (text: string) => unknown,
  preload: Preload,
): void {
  type Listener = (event: object, ...args: unknown[]) => void;
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Map<string, Listener[]>();
  let last = 0;
  const strict = <T extends object>(name: string, target: T): T =>
    new Proxy(target, {
      get(object, key) {
        // Symbols and __esModule are let through because module helpers probe for them; another
        // unknown name throws.
        if (typeof key === "symbol" || key === "__esModule" || key in object) {
          return Reflect.get(object, key);
        }
        throw new Error(
          `The desktop stand-in does not support ${name}.${key} in a preload script.`,
        );
      },
    });
  const off = (channel: string, listener: Listener) => {
    const left = [...(listeners.get(channel) ?? [])];
    // Removes only the latest registration: from a, b, a, removing a leaves a, b.
    const at = left.lastIndexOf(listener);
    if (at >= 0) left.splice(at, 1);
    listeners.set(channel, left);
  };
  const ipcRenderer = strict("ipcRenderer", {
    invoke(channel: string, ...args: unknown[]) {
      return new Promise((resolve, reject) => {
        // Arguments that cannot be encoded reject the promise, since this runs inside its
        // executor.
        const message = { kind: "invoke", id: ++last, channel, args: encode(args) } as const;
        // Stored before the message leaves, so that an answer finds its promise.
        waiting.set(message.id, { resolve, reject });
        tell(message);
      });
    },
    send: (channel: string, ...args: unknown[]) =>
      tell({ kind: "send", channel, args: encode(args) }),
    on(channel: string, listener: Listener) {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
    },
    off,
    removeListener: off,
  });
  take("answer", ({ id, value, error }) => {
    const call = waiting.get(id);
    waiting.delete(id);
    if (error !== undefined) call?.reject(new Error(error));
    else call?.resolve(decode(value ?? ""));
  });
  take("message", ({ channel, args }) => {
    for (const listener of listeners.get(channel) ?? []) {
      // A listener that throws is reported without stopping the others, and each gets freshly
      // decoded arguments.
      try {
        listener({ sender: ipcRenderer }, ...(decode(args) as unknown[]));
      } catch (error) {
        reportError(error);
      }
    }
  });

  // What crosses to the page is a copy; only functions keep their way back.
  const cross = (value: unknown): unknown => {
    if (typeof value === "function") {
      // Arguments are crossed on the way in and the result on the way out.
      return (...args: unknown[]) => cross(value(...args.map(cross)));
    }
    if (typeof value !== "object" || value === null) return value;
    if (value instanceof Promise) return value.then(cross);
    if (value instanceof Blob || value instanceof Element) return value;
    // Typed arrays count as having no members, so they are cloned whole instead of being walked
    // byte by byte.
    const members = ArrayBuffer.isView(value) ? [] : Object.values(value);
    if (!members.some((member) => typeof member === "function")) return structuredClone(value);
    // With a function f, { v: 1, f } becomes a frozen object with v as 1 and a wrapper for f.
    return Object.freeze(
      Object.fromEntries(Object.entries(value).map(([key, member]) => [key, cross(member)])),
    );
  };
  const contextBridge = strict("contextBridge", {
    exposeInMainWorld(key: string, api: unknown) {
      if (key in window) {
        throw new Error("Cannot bind an API on top of an existing property on the window object");
      }
      // Neither writable nor configurable, so the page cannot replace or delete it.
      Object.defineProperty(window, key, { value: cross(api), enumerable: true });
    },
  });
  const webUtils = strict("webUtils", { getPathForFile: pathOf });
  const electron = strict("electron", { ipcRenderer, contextBridge, webUtils });
  const require = (name: string) => {
    if (name === "electron") return electron;
    throw new Error(`module not found: ${name}`);
  };
  const module = { exports: {} };
  // A preload that throws is logged, and what it had exposed by then stays.
  try {
    preload(require, module, module.exports);
  } catch (error) {
    console.error("Unable to load the preload script:", error);
  }
}
