import type { Attachment } from "svelte/attachments";
import type { Browser } from "./browser.svelte";
import { menuFor } from "./item-menu";
import { heldIn, press } from "./keys";
import type { MenuLine } from "./page";

/** What is pressed by itself, also where it stands in an item's line. */
const CONTROLS = "button, input, a, select, textarea, [role=menu]";
/** Keys pressed in these stay there. */
const TYPED_IN = "input, textarea, select, [role=menu]";

/** How far from the left a menu opens that a key asked for, in pixels. */
const BESIDE = 24;

/** The item that an event is about; none on empty space and on controls. */
function itemAt({ target }: Event): string | undefined {
  const at = target as Element;
  if (at.closest(CONTROLS)) return undefined;
  return at.closest<HTMLElement>("[data-item]")?.dataset.item;
}

/** Hears what mouse and keyboard do to the list, and tells the browser. */
export class MouseAndKeys {
  menu = $state.raw<{ x: number; y: number; lines: MenuLine[] }>();
  readonly #browser: Browser;
  /** The last press was on a control, which is not dragged with the item around it. */
  #apart = false;
  /** The item clicked first: the second click is on it too, whatever has come under the pointer. */
  #clicked: string | undefined;

  constructor(browser: Browser) {
    this.#browser = browser;
  }

  closeMenu(): void {
    this.menu = undefined;
  }

  /** One set of listeners for the list, however many items it has. */
  readonly take: Attachment<HTMLElement> = (list) => {
    const browser = this.#browser;
    const { band, moving, naming } = browser;
    const listeners = new AbortController();
    const on = <Name extends keyof HTMLElementEventMap>(
      name: Name,
      listener: (event: HTMLElementEventMap[Name]) => void,
    ) => list.addEventListener(name, listener, listeners);
    /** The pointer's place in what the list shows. */
    const spot = ({ clientX, clientY }: MouseEvent) => {
      const { left, top } = list.getBoundingClientRect();
      return [clientX - left + list.scrollLeft, clientY - top + list.scrollTop] as const;
    };

    on("focusin", () => {
      browser.focused = true;
    });
    // What is taken out of the page while it is drawn loses the focus in the middle of that.
    on("focusout", ({ target }) =>
      queueMicrotask(() => {
        // A button that goes once it is pressed leaves the keyboard to the list.
        const isGone = !(target as Node).isConnected;
        if (isGone && document.activeElement === document.body) browser.focus();
        browser.focused = list.contains(document.activeElement);
      }),
    );
    on("keydown", (event) => {
      const at = event.target as Element;
      if (event.isComposing || at.closest(TYPED_IN)) return;
      // A menu that was opened in a line closes, and what is picked stays.
      if (event.key === "Escape" && list.querySelector("[role=menu]")) return;
      // A button is pressed by these itself.
      if (at !== list && (event.key === "Enter" || event.key === " ")) return;
      if (!press(browser, event)) return;
      event.preventDefault();
      event.stopPropagation();
    });

    on("click", (event) => {
      if (event.detail > 1) return;
      const id = itemAt(event);
      this.#clicked = id;
      if (id === undefined) return;
      browser.click(id, heldIn(event));
      browser.focus();
    });
    on("dblclick", () => {
      const item = browser.listing.tree.byId.get(this.#clicked ?? "");
      if (item) browser.open([item]);
    });
    on("contextmenu", (event) => this.#ask(event, list));

    on("pointerdown", (event) => {
      const at = event.target as Element;
      this.#apart = at.closest(CONTROLS) !== null;
      const [x, y] = spot(event);
      const onBar = event.offsetX >= list.clientWidth && at === list;
      if (event.button !== 0 || onBar || at.closest(`[data-item], ${CONTROLS}`)) return;
      event.preventDefault();
      naming.commit();
      browser.focus();
      list.setPointerCapture(event.pointerId);
      band.start(x, y, heldIn(event));
    });
    on("pointermove", (event) => band.move(...spot(event)));
    on("pointerup", () => band.release());
    on("pointercancel", () => band.cancel());

    on("dragstart", (event) => {
      const id = itemAt(event);
      const possible = moving.possible && naming.id === undefined && !this.#apart;
      if (id !== undefined && possible) moving.start(event, id);
      else event.preventDefault();
    });
    on("dragover", (event) => {
      const item = browser.listing.tree.byId.get(itemAt(event) ?? "");
      moving.over(event, item?.folder ? item.id : undefined);
    });
    on("dragleave", ({ relatedTarget }) => {
      if (!list.contains(relatedTarget as Node | null)) moving.hot = undefined;
    });
    on("drop", (event) => moving.drop(event));
    on("dragend", () => moving.end());
    return () => listeners.abort();
  };

  #ask(event: MouseEvent, list: HTMLElement): void {
    if ((event.target as Element).closest(TYPED_IN)) return;
    event.preventDefault();
    const browser = this.#browser;
    browser.focus();
    let { clientX: x, clientY: y } = event;
    let row = (event.target as Element).closest<HTMLElement>("[data-item]");
    // Asked for by a key, the menu is for what is picked, and opens there.
    if (event.button < 0) {
      row = list.querySelector(`[id="${list.getAttribute("aria-activedescendant")}"]`);
      const box = (row ?? list).getBoundingClientRect();
      [x, y] = [box.left + BESIDE, row ? box.bottom : box.top + BESIDE];
    }
    const lines = menuFor(browser, row?.dataset.item);
    this.menu = lines.length > 0 ? { x, y, lines } : undefined;
  }
}
