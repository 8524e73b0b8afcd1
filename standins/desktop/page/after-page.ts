/*
 * Reports to the window what the page left unhandled: shortcuts, side buttons, right clicks in
 * text fields and links that open elsewhere. A capturing listener sees each event first and puts
 * the real handler behind the page's listeners, with a timer as a second way to it. The handler
 * acts only if nobody prevented the default.
 */
import type { Link, PageFacts } from "./messages";

/** The page sees keys, clicks and buttons first; what it lets pass goes to the window. */
export function passOn({ end, tell }: Link, facts: PageFacts): void {
  const afterPage = <K extends keyof WindowEventMap>(
    type: K,
    run: (event: WindowEventMap[K]) => void,
  ) => {
    // The event still waiting for its handler. Clearing it in behind keeps the timer from handling
    // the same event twice; if the page stopped propagation, it is still set and the timer does
    // the work.
    let open: Event | undefined;
    const behind = (event: WindowEventMap[K]) => {
      open = undefined;
      if (!event.defaultPrevented) run(event);
    };
    const ahead = (event: Event) => {
      open = event;
      // Now it comes behind every listener of the page.
      window.removeEventListener(type, behind);
      window.addEventListener(type, behind);
      // A page that keeps an event to itself has still let its default pass.
      setTimeout(() => {
        if (open === event) behind(event as WindowEventMap[K]);
      });
    };
    window.addEventListener(type, ahead, true);
  };

  afterPage("keydown", (event) => {
    const { ctrlKey, altKey, shiftKey, metaKey, key } = event;
    // Same order as the menu's key strings: Ctrl+Shift+N gives "ctrl+shift+n".
    const held = [ctrlKey && "ctrl", altKey && "alt", shiftKey && "shift", metaKey && "meta"];
    const keys = [...held, key.toLowerCase()].filter(Boolean).join("+");
    if (!end.state.shortcuts.includes(keys)) return;
    event.preventDefault();
    tell({ kind: "shortcut", keys });
  });

  afterPage("mouseup", (event) => {
    if (event.button !== 3 && event.button !== 4) return;
    event.preventDefault();
    const command = event.button === 3 ? "browser-backward" : "browser-forward";
    // macOS makes no commands of a mouse's side buttons.
    if (!facts.mac) tell({ kind: "command", command });
  });

  afterPage("contextmenu", ({ target }) => {
    const isText = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;
    // selectionStart is null for inputs without a text selection, such as checkboxes.
    if (!isText || target.selectionStart === null || target.readOnly || target.disabled) return;
    tell({ kind: "edit", hasSelection: target.selectionStart !== target.selectionEnd });
  });

  const openElsewhere = (event: MouseEvent) => {
    const isLink = (part: EventTarget): part is HTMLAnchorElement =>
      part instanceof HTMLAnchorElement && part.href !== "";
    // The composed path also finds a link inside an open shadow root, which the event's target
    // would hide.
    const link = event.composedPath().find(isLink);
    if (!link) return;
    const held = event.shiftKey || (facts.mac ? event.metaKey : event.ctrlKey);
    const here = ["", "_self", "_top", "_parent"].includes(link.target);
    // A plain left click on a link without a target navigates as usual; a "_blank" target, a held
    // key or the middle button goes on to the window.
    if (here && !held && event.button !== 1) return;
    event.preventDefault();
    tell({ kind: "open", url: link.href });
  };
  afterPage("click", openElsewhere);
  afterPage("auxclick", openElsewhere);
  window.open = (url) => {
    tell({ kind: "open", url: new URL(url ?? "about:blank", document.baseURI).href });
    return null;
  };

  const point = ({ clientX: x, clientY: y }: MouseEvent) => {
    end.pointer = { x, y };
  };
  window.addEventListener("pointerdown", point, true);
  window.addEventListener("contextmenu", point, true);
}
