import type { Point } from "./placement";

export interface RefusalWords {
  /** The element, or the point of the window, at which it is said. */
  at: Element | Point;
  text: string;
}

/** The one refusal a page shows. */
class Standing {
  current = $state.raw<RefusalWords>();
}

export const standing = new Standing();

export function dismiss(): void {
  standing.current = undefined;
}
