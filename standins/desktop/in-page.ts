/** What a page is told of its window; read by the page's script whenever it is asked. */
export interface PageState {
  /**
   * While this is false, animation frames are held back as well.
   */
  visible: boolean;
  focused: boolean;
  /** The menu's shortcuts, each as `shortcut` words a pressed key. */
  shortcuts: string[];
}

/** From the page to its window. */
export type PageMessage =
  | { kind: "started" }
  | { kind: "invoke"; id: number; channel: string; args: string }
  | { kind: "send"; channel: string; args: string }
  | { kind: "open"; url: string }
  | { kind: "shortcut"; keys: string }
  | { kind: "command"; command: string }
  | { kind: "title"; title: string }
  | { kind: "focus"; has: boolean }
  | { kind: "files"; id: number; count: number };

/** From the window to its page. */
export type WindowMessage =
  | { kind: "answer"; id: number; value?: string; error?: string }
  | { kind: "message"; channel: string; args: string }
  | { kind: "state"; state: PageState }
  /** A large message, to be fetched. */
  | { kind: "parcel"; id: string }
  | { kind: "paths"; id: number; paths: string[] };

export interface PageFacts {
  /** The global name, unknown to the page, by which window and page reach each other. */
  name: string;
  /**
   * Decides whether meta or ctrl opens a link elsewhere, and whether the side mouse buttons send a
   * command.
   */
  mac: boolean;
  /**
   * When true, the browser's own focus changes are reported to the window; otherwise they are just
   * swallowed.
   */
  onScreen: boolean;
  /** The address that answers the schemes that a page may fetch, with `*` for a host of its own. */
  loopback: string;
  /**
   * Written without the colon, as the fetch replacement compares them.
   */
  schemes: string[];
}

/** The global object that `name` stands for. */
export interface PageEnd {
  receive(message: WindowMessage): void;
  /**
   * Gives undefined once the paths for this id have arrived, because the entry is dropped then.
   */
  file(id: number, index: number): File | undefined;
  /** Where a menu pops up. */
  pointer: { x: number; y: number };
}

/**
 * Runs in every document before the page's own scripts, as its own source text: it may use nothing
 * outside it. It gives the page what Electron's own Chromium has and this one lacks.
 */
export function inPage(
  facts: PageFacts,
  encode: (value: unknown) => string,
  decode: (text: string) => unknown,
  preload?: (require: (name: string) => unknown, module: object, exports: object) => void,
): void {
  // Frames inside the page get none of what follows.
  if (window.top !== window) return;
  const globals = window as unknown as Record<string, unknown>;
  const wire = globals[`${facts.name}Wire`] as (message: string) => void;
  // The wire is taken and its global removed before any script of the page runs; from here on only
  // `tell` holds it.
  delete globals[`${facts.name}Wire`];
  const tell = (message: PageMessage) => wire(JSON.stringify(message));
  // Read afresh on every call, since a state message replaces the whole object.
  const state = () => globals[`${facts.name}State`] as PageState;

  // Calls and messages
  type Listener = (event: object, ...args: unknown[]) => void;
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Map<string, Listener[]>();
  // Calls and held files draw their ids from this one counter, so an id is never used for both.
  let last = 0;
  const ipcRenderer = {
    invoke(channel: string, ...args: unknown[]) {
      return new Promise((resolve, reject) => {
        const id = ++last;
        // Encoding comes before the entry is made: if it throws, the promise rejects and nothing
        // is left in `waiting`.
        const text = encode(args);
        waiting.set(id, { resolve, reject });
        tell({ kind: "invoke", id, channel, args: text });
      });
    },
    send(channel: string, ...args: unknown[]) {
      tell({ kind: "send", channel, args: encode(args) });
    },
    on(channel: string, listener: Listener) {
      // A new array each time, so a listener that adds or removes others during a delivery does
      // not disturb the loop in `take`.
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
      return ipcRenderer;
    },
    removeListener(channel: string, listener: Listener) {
      const now = listeners.get(channel) ?? [];
      // Removes one registration, the latest: [a, b, a] without a becomes [a, b]. For an unknown
      // listener the index is -1 and the filter keeps everything.
      const at = now.lastIndexOf(listener);
      listeners.set(
        channel,
        now.filter((_, index) => index !== at),
      );
      return ipcRenderer;
    },
  };

  // What crosses to the page is a copy; only functions keep their way back.
  const cross = (value: unknown): unknown => {
    if (typeof value === "function") {
      // Arguments are copied on the way in and the result on the way out, so neither side holds
      // the other's objects.
      return (...args: unknown[]) => cross(value(...args.map(cross)));
    }
    if (typeof value !== "object" || value === null) return value;
    if (value instanceof Promise) return value.then(cross);
    // Files are Blobs and have to stay the same object, because getPathForFile looks them up by
    // identity.
    if (value instanceof Blob || value instanceof Element) return value;
    // Object.values would list every element of a typed array, so views skip the search and go
    // straight to structuredClone.
    const members = ArrayBuffer.isView(value) ? [] : Object.values(value);
    // structuredClone throws on functions, so an object that directly holds one is rebuilt member
    // by member below.
    if (!members.some((member) => typeof member === "function")) return structuredClone(value);
    return Object.freeze(
      Object.fromEntries(Object.entries(value).map(([key, member]) => [key, cross(member)])),
    );
  };
  const contextBridge = {
    exposeInMainWorld(key: string, api: unknown) {
      if (key in window) {
        throw new Error("Cannot bind an API on top of an existing property on the window object");
      }
      // Without writable or configurable the property can be neither reassigned nor deleted by the
      // page.
      Object.defineProperty(window, key, { value: cross(api), enumerable: true });
    },
  };

  // The page hears of dropped and chosen files once their paths are known, for it asks at once.
  const paths = new WeakMap<File, string>();
  const held = new Map<number, { files: File[]; go(): void }>();
  const webUtils = { getPathForFile: (file: File) => paths.get(file) ?? "" };
  // Marks the events sent out again by `again`, so that the capturing listeners below let them
  // through instead of holding them forever.
  const told = new WeakSet<Event>();
  const again = (target: EventTarget, event: Event) => {
    told.add(event);
    target.dispatchEvent(event);
  };
  // Hides the event from the page and asks the window for the paths of its files. `go` sends out a
  // replacement once `take` has stored them. Preventing the default also keeps Chromium from
  // opening a dropped file by itself.
  const hold = (event: Event, files: File[], go: () => void) => {
    event.stopImmediatePropagation();
    event.preventDefault();
    const id = ++last;
    held.set(id, { files, go });
    tell({ kind: "files", id, count: files.length });
  };
  window.addEventListener(
    "drop",
    (event) => {
      const from = event.dataTransfer;
      if (told.has(event) || !from?.files.length) return;
      // The browser closes the original data once the drop event has been handled, so files and
      // texts are copied while they can still be read.
      const carried = new DataTransfer();
      for (const file of from.files) carried.items.add(file);
      for (const type of from.types) {
        if (type !== "Files") carried.setData(type, from.getData(type));
      }
      const target = event.target ?? document;
      const { clientX, clientY, ctrlKey, shiftKey, altKey, metaKey } = event;
      const same = { clientX, clientY, ctrlKey, shiftKey, altKey, metaKey, dataTransfer: carried };
      hold(event, [...carried.files], () =>
        again(
          target,
          new DragEvent("drop", { ...same, bubbles: true, cancelable: true, composed: true }),
        ),
      );
    },
    true,
  );
  // A choice of files fires both events, and each is held and sent again under its own id. An
  // input without files passes untouched.
  for (const type of ["input", "change"]) {
    window.addEventListener(
      type,
      (event) => {
        const input = event.target;
        if (told.has(event) || !(input instanceof HTMLInputElement) || !input.files?.length) return;
        hold(event, [...input.files], () =>
          again(input, new Event(type, { bubbles: true, composed: true })),
        );
      },
      true,
    );
  }

  // Later messages wait for a parcel that is still on its way.
  let parcels = 0;
  // If a parcel arrives and then a small message, the message is chained here until the parcel has
  // been fetched and taken. With no parcel under way, messages are taken at once.
  let inOrder: Promise<unknown> = Promise.resolve();
  const end: PageEnd = {
    pointer: { x: 0, y: 0 },
    file: (id, index) => held.get(id)?.files[index],
    receive(message) {
      if (message.kind === "parcel") {
        // Counted up on arrival and down only after the parcel is taken, so everything received in
        // between joins the queue.
        parcels++;
        inOrder = inOrder
          .then(() => fetch(`${facts.loopback.replace("*", "0")}/parcel/${message.id}`))
          .then((response) => response.json())
          .then(take)
          .finally(() => parcels--);
      } else if (parcels) {
        inOrder = inOrder.then(() => take(message));
      } else {
        take(message);
      }
    },
  };
  const take = (message: Exclude<WindowMessage, { kind: "parcel" }>) => {
    if (message.kind === "answer") {
      const call = waiting.get(message.id);
      waiting.delete(message.id);
      // Compared with undefined, so that an error with an empty message still rejects.
      if (message.error !== undefined) call?.reject(new Error(message.error));
      else call?.resolve(decode(message.value ?? ""));
    } else if (message.kind === "message") {
      for (const listener of listeners.get(message.channel) ?? []) {
        try {
          // Decoded anew for each listener, so one that changes its arguments does not affect the
          // next. One that throws is reported and the rest still run.
          listener({ sender: ipcRenderer }, ...(decode(message.args) as unknown[]));
        } catch (error) {
          reportError(error);
        }
      }
    } else if (message.kind === "state") {
      // Kept before the new state replaces it, to tell what changed. The events go out after the
      // replacement, so page handlers already read the new values.
      const before = state();
      globals[`${facts.name}State`] = message.state;
      if (before.visible !== message.state.visible) {
        document.dispatchEvent(new Event("visibilitychange", { bubbles: true }));
        if (message.state.visible) release();
      }
      if (before.focused !== message.state.focused) {
        window.dispatchEvent(new FocusEvent(message.state.focused ? "focus" : "blur"));
      }
    } else {
      // An id that is not held falls back to no files and a `go` that does nothing.
      const { files, go } = held.get(message.id) ?? { files: [], go() {} };
      held.delete(message.id);
      // The paths have to be stored before `go`, whose event lets the page call getPathForFile
      // straight away.
      files.forEach((file, index) => {
        paths.set(file, message.paths[index] ?? "");
      });
      go();
    }
  };
  // A property defined this way is not enumerable, so it does not show up when the page lists the
  // window's keys.
  Object.defineProperty(window, facts.name, { value: end });

  // Chromium without a screen calls every page visible and focused.
  Object.defineProperties(Document.prototype, {
    visibilityState: { get: () => (state().visible ? "visible" : "hidden"), configurable: true },
    hidden: { get: () => !state().visible, configurable: true },
  });
  Document.prototype.hasFocus = () => state().focused;
  for (const type of ["focus", "blur"]) {
    window.addEventListener(
      type,
      (event) => {
        // Events that `take` dispatches are not trusted and pass on to the page, as do focus
        // changes of elements. Only the browser's own events for the window stop here.
        if (!event.isTrusted || event.target !== window) return;
        event.stopImmediatePropagation();
        if (facts.onScreen) tell({ kind: "focus", has: type === "focus" });
      },
      true,
    );
  }
  if (facts.onScreen) window.addEventListener("beforeunload", (event) => event.preventDefault());
  const { requestAnimationFrame: request, cancelAnimationFrame: cancel } = window;
  const frames = new Map<number, FrameRequestCallback>();
  let lastFrame = 0;
  window.requestAnimationFrame = (run) => {
    if (state().visible) return request(run);
    // Held frames count down from -1, which keeps them apart from the browser's positive ids;
    // cancelAnimationFrame relies on that.
    frames.set(--lastFrame, run);
    return lastFrame;
  };
  window.cancelAnimationFrame = (id) => {
    if (!frames.delete(id)) cancel(id);
  };
  const release = () => {
    // Copied and cleared first, then handed to the browser, which runs them with its next frame.
    const now = [...frames.values()];
    frames.clear();
    for (const run of now) request(run);
  };

  const point = ({ clientX: x, clientY: y }: MouseEvent) => {
    end.pointer = { x, y };
  };
  // Listening in the capture phase records the position even if the page stops the event.
  window.addEventListener("pointerdown", point, true);
  window.addEventListener("contextmenu", point, true);

  const tellTitle = () => tell({ kind: "title", title: document.title });
  window.addEventListener("DOMContentLoaded", () => {
    if (document.title) tellTitle();
    const watch = { childList: true, subtree: true, characterData: true };
    // Watches the whole head, since a title can be changed in its text or replaced as an element.
    // The title may therefore be told again unchanged.
    new MutationObserver(tellTitle).observe(document.head, watch);
  });

  // The page sees keys, clicks and buttons first; what it lets pass goes to the window.
  const afterPage = <K extends keyof WindowEventMap>(
    type: K,
    run: (event: WindowEventMap[K]) => void,
  ) => {
    let open: Event | undefined;
    // Runs at most once per event: clearing `open` tells the timer below that the event has been
    // dealt with.
    const behind = (event: WindowEventMap[K]) => {
      open = undefined;
      if (!event.defaultPrevented) run(event);
    };
    window.addEventListener(
      type,
      (event) => {
        open = event;
        // Adding the listener again for every event moves it behind those the page has registered
        // on the window meanwhile, so defaultPrevented is settled when it runs.
        window.removeEventListener(type, behind);
        window.addEventListener(type, behind);
        // A page that keeps an event to itself has still let its default pass.
        setTimeout(() => {
          if (open === event) behind(event);
        });
      },
      true,
    );
  };
  afterPage("keydown", (event) => {
    // The order is fixed and has to match the shortcuts in the state: Ctrl+Shift+P becomes
    // "ctrl+shift+p".
    const keys = [
      event.ctrlKey && "ctrl",
      event.altKey && "alt",
      event.shiftKey && "shift",
      event.metaKey && "meta",
      event.key.toLowerCase(),
    ]
      .filter(Boolean)
      .join("+");
    if (!state().shortcuts.includes(keys)) return;
    event.preventDefault();
    tell({ kind: "shortcut", keys });
  });
  afterPage("mouseup", (event) => {
    if (event.button !== 3 && event.button !== 4) return;
    // Buttons 3 and 4 are back and forward; this keeps Chromium from moving through its history by
    // itself.
    event.preventDefault();
    if (!facts.mac) {
      tell({ kind: "command", command: `browser-${event.button === 3 ? "backward" : "forward"}` });
    }
  });
  const openElsewhere = (event: MouseEvent) => {
    // The composed path also finds a link around the clicked element, or inside an open shadow
    // root.
    const link = event
      .composedPath()
      .find((part): part is HTMLAnchorElement => part instanceof HTMLAnchorElement && !!part.href);
    if (!link) return;
    const beside =
      event.button === 1 || (facts.mac ? event.metaKey : event.ctrlKey) || event.shiftKey;
    // A plain click on a link for this same window is left to the browser. With the target
    // "_blank", or with a middle click, the address goes to the window instead.
    if (!beside && ["", "_self", "_top", "_parent"].includes(link.target)) return;
    event.preventDefault();
    tell({ kind: "open", url: link.href });
  };
  afterPage("click", openElsewhere);
  afterPage("auxclick", openElsewhere);
  window.open = (url) => {
    tell({ kind: "open", url: new URL(url ?? "about:blank", document.baseURI).href });
    // Callers get null, as from a blocked popup, so they have no handle on what was opened.
    return null;
  };

  // Chromium fetches no scheme it does not know: these calls go to a port of this computer. It
  // keeps six connections to one host, so they are spread over many.
  const { fetch } = window;
  let asked = 0;
  window.fetch = (input, init) => {
    const address = new URL(input instanceof Request ? input.url : String(input), document.baseURI);
    const scheme = address.protocol.slice(0, -1);
    if (!facts.schemes.includes(scheme)) return fetch(input, init);
    if (init?.body instanceof ReadableStream) {
      return Promise.reject(
        new TypeError("The desktop stand-in does not support a stream as a request's body."),
      );
    }
    // Goes round sixteen hosts: the first call gets 1, the fifteenth 15, the sixteenth 0.
    const host = facts.loopback.replace("*", String(++asked % 16));
    const there = `${host}/${scheme}/${address.host}${address.pathname}${address.search}`;
    const request = input instanceof Request ? new Request(there, input) : there;
    return fetch(request, init).then((response) =>
      Object.defineProperty(response, "url", { value: address.href }),
    );
  };

  // Sent once everything above is in place and before the preload script, whose own messages
  // therefore come later.
  tell({ kind: "started" });

  if (!preload) return;
  const given: Record<string, unknown> = { ipcRenderer, contextBridge, webUtils };
  const electron = new Proxy(given, {
    get(target, key) {
      // Symbols and __esModule are looked up by module helpers and by the language itself, so they
      // give undefined where other unknown names throw.
      if (typeof key === "symbol" || key === "__esModule" || key in target) {
        return target[key as string];
      }
      throw new Error(`The desktop stand-in does not support ${key} in a preload script.`);
    },
  });
  const module = { exports: {} };
  // A preload script that throws is only logged, and the page goes on loading without the rest of
  // it.
  try {
    preload(
      (name) => {
        if (name === "electron") return electron;
        throw new Error(`module not found: ${name}`);
      },
      module,
      module.exports,
    );
  } catch (error) {
    console.error("Unable to load the preload script:", error);
  }
}
