import { clearOf, type Insets, NONE } from "./framing";

/** Marks the region of the page that belongs to a view. */
const VIEWS = "data-view";
/** Marks what lies over a view in its region. */
const OVER = "data-over";

/** Follows what of the page lies over a view. */
export class Overlays {
  readonly #host: HTMLElement;
  readonly #scope: Element;
  readonly #sized: ResizeObserver;
  readonly #changes: MutationObserver;
  #clear = NONE;

  /** `changed` is told when something came, went or changed its size. */
  constructor(host: HTMLElement, changed: () => void) {
    this.#host = host;
    this.#scope = host.closest(`[${VIEWS}]`) ?? host.parentElement ?? host;
    this.#sized = new ResizeObserver(changed);
    this.#changes = new MutationObserver(() => {
      this.#watch();
      changed();
    });
    this.#changes.observe(this.#scope, { childList: true, subtree: true });
    this.#watch();
  }

  /**
   * How far the view is covered from its edges. On a page that is kept out of sight nothing covers it:
   * then it is as it was, and whoever comes back finds the picture that they left.
   */
  measure(): Insets {
    if (this.#host.getClientRects().length === 0) return this.#clear;
    const view = this.#host.getBoundingClientRect();
    const over = this.#shown().map((element) => {
      const { left, top, right, bottom } = element.getBoundingClientRect();
      return {
        left: left - view.left,
        top: top - view.top,
        right: right - view.left,
        bottom: bottom - view.top,
      };
    });
    this.#clear = clearOf(view.width, view.height, over);
    return this.#clear;
  }

  dispose(): void {
    this.#sized.disconnect();
    this.#changes.disconnect();
  }

  /** Those of a view inside this one's region are not this view's. */
  #shown(): Element[] {
    const region = this.#scope.closest(`[${VIEWS}]`);
    return [...this.#scope.querySelectorAll(`[${OVER}]`)].filter(
      (element) => element.closest(`[${VIEWS}]`) === region && element.getClientRects().length > 0,
    );
  }

  #watch(): void {
    this.#sized.disconnect();
    for (const element of this.#scope.querySelectorAll(`[${OVER}]`)) this.#sized.observe(element);
  }
}
