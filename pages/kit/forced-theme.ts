/** The theme that the region around an element is forced to, for what points at it from outside. */
export function forcedTheme(element: Element): string | undefined {
  return element.closest<HTMLElement>("[data-theme]")?.dataset.theme;
}

/** Puts an element under that theme, or under the page's own again. */
export function forceTheme(element: HTMLElement, theme: string | undefined): void {
  if (theme) element.dataset.theme = theme;
  else delete element.dataset.theme;
}
