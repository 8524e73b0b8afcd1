import type { Point } from "./placement";

interface RefusalWords {
  /** The element, or the point of the window, at which it is said. */
  at: Element | Point;
  text: string;
}

/** The one refusal a page shows. */
class ShownRefusal {
  current = $state.raw<RefusalWords>();
}

export const shownRefusal = new ShownRefusal();

export function dismiss(): void {
  shownRefusal.current = undefined;
}

/** Takes away what was said at an element: it has been tried again since. */
export function dismissAt(at: Element | null | undefined): void {
  if (at && shownRefusal.current?.at === at) dismiss();
}
