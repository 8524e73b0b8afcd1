import type { Attachment } from "svelte/attachments";
import type { Box } from "./band";
import { between } from "./layout";

/** What is drawn follows a list's scrolling in steps of so many pixels. */
const STEP = 200;
/** So far above and below what can be seen things are drawn, in pixels. */
const BEYOND = 300;
/** The height that is assumed until the list has been measured. */
const USUAL = 800;

/** What can be seen of a list that scrolls. */
export class ScrolledView {
  /** The element that scrolls, while it is there. */
  element = $state.raw<HTMLElement>();
  #top = $state(0);
  #height = $state(0);
  /** Without the scroll bar; 0 until measured. */
  width = $state(0);
  /** The scroll bar's width. */
  gutter = $state(0);

  readonly watch: Attachment<HTMLElement> = (element) => {
    this.element = element;
    const measure = () => {
      this.#height = element.clientHeight;
      this.width = element.clientWidth;
      this.gutter = element.offsetWidth - element.clientWidth;
    };
    const follow = () => {
      this.#top = Math.floor(element.scrollTop / STEP) * STEP;
    };
    measure();
    const resized = new ResizeObserver(measure);
    resized.observe(element);
    element.addEventListener("scroll", follow, { passive: true });
    return () => {
      resized.disconnect();
      element.removeEventListener("scroll", follow);
      this.element = undefined;
    };
  };

  /** The places of the items to draw. */
  range(boxes: readonly Box[]): [from: number, to: number] {
    const bottom = this.#top + STEP + (this.#height || USUAL);
    return between(boxes, this.#top - BEYOND, bottom + BEYOND);
  }

  /** Scrolls no further than it takes to see an item. */
  reveal({ y, h }: Box): void {
    const { element } = this;
    if (!element) return;
    if (y < element.scrollTop) element.scrollTop = y;
    else if (y + h > element.scrollTop + element.clientHeight)
      element.scrollTop = y + h - element.clientHeight;
  }
}
