import { isCovered } from "./floating/layers";

const LINE = 40;
const WITH_KEYS = "input, select, textarea, [contenteditable]";

/** How far each key scrolls a page so high, in pixels. */
const WAYS: Record<string, (height: number) => number> = {
  ArrowDown: () => LINE,
  ArrowUp: () => -LINE,
  PageDown: (height) => height - LINE,
  PageUp: (height) => LINE - height,
  End: () => Number.MAX_SAFE_INTEGER,
  Home: () => -Number.MAX_SAFE_INTEGER,
};

const scrolls = (element: Element): boolean =>
  element.scrollHeight > element.clientHeight && getComputedStyle(element).overflowY === "auto";

/**
 * Scrolls the page by the keys that do so anywhere. The browser sends them to what lies around the
 * focus, and after a press in the sidebar, or with no focus at all, nothing there scrolls.
 */
export function scrollByKey(event: KeyboardEvent, page: Element | undefined): void {
  const { key, target, defaultPrevented, ctrlKey, metaKey, altKey, shiftKey } = event;
  const way = WAYS[key];
  if (!way || defaultPrevented || ctrlKey || metaKey || altKey || shiftKey) return;
  if (!page?.checkVisibility() || !(target instanceof Element) || target.closest(WITH_KEYS)) return;
  for (let at: Element | null = target; at; at = at.parentElement) if (scrolls(at)) return;
  if (isCovered()) return;
  event.preventDefault();
  page.scrollBy(0, way(page.clientHeight));
}
