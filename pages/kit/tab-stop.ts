const OPTION = '[role="option"]';

/**
 * Lets the Tab key reach one row of a list: the chosen one, else the first that can be pressed.
 * Rows come, go and are chosen without a word to their list, so it looks for itself.
 */
export function tabStop(list: HTMLElement): () => void {
  let stop: HTMLElement | null = null;
  const settle = () => {
    const next =
      list.querySelector<HTMLElement>(`${OPTION}[aria-selected="true"]`) ??
      list.querySelector<HTMLElement>(OPTION);
    if (next === stop) return;
    if (stop) stop.tabIndex = -1;
    if (next) next.tabIndex = 0;
    stop = next;
  };
  const observer = new MutationObserver(settle);
  observer.observe(list, {
    subtree: true,
    childList: true,
    attributes: true,
    attributeFilter: ["aria-selected", "role"],
  });
  settle();
  return () => observer.disconnect();
}

/** The next pressable row before or after this one among its neighbours. */
export function neighbour(row: Element, key: string): HTMLElement | undefined {
  const step = key === "ArrowDown" ? "nextElementSibling" : "previousElementSibling";
  let beside = row[step];
  while (beside && !beside.matches(OPTION)) beside = beside[step];
  return beside instanceof HTMLElement ? beside : undefined;
}
