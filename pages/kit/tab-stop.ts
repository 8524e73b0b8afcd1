const OPTION = '[role="option"]';
const LIST = '[role="listbox"]';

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

/** The next pressable row before or after this one in its list; rows may stand in wrappers. */
export function neighbour(row: Element, key: string): HTMLElement | undefined {
  const down = key === "ArrowDown";
  const step = down ? "nextElementSibling" : "previousElementSibling";
  for (let at: Element | null = row; at && !at.matches(LIST); at = at.parentElement) {
    for (let beside = at[step]; beside; beside = beside[step]) {
      if (beside.matches(OPTION)) return beside as HTMLElement;
      const inside = beside.querySelectorAll<HTMLElement>(OPTION);
      if (inside.length > 0) return inside[down ? 0 : inside.length - 1];
    }
  }
  return undefined;
}
