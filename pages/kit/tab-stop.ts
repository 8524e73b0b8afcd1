/** A row that can be pressed. */
export const OPTION = '[role="option"], [role="row"][aria-selected]';
const CHOSEN = ':is([role="option"], [role="row"])[aria-selected="true"]';
const LIST = '[role="listbox"], [role="grid"]';

/** Gives an element the focus, and scrolls only as far as it is out of sight. */
export function focusInSight(element: HTMLElement | undefined): void {
  element?.focus({ preventScroll: true });
  element?.scrollIntoView({ block: "nearest" });
}

/**
 * Lets the Tab key reach one row of a list: the chosen one, else the first that can be pressed.
 * Rows come, go and are chosen without a word to their list, so it looks for itself.
 */
export function tabStop(list: HTMLElement): () => void {
  let stop: HTMLElement | null = null;
  const role = list.getAttribute("role") ?? "";
  const settle = () => {
    const next = list.querySelector<HTMLElement>(CHOSEN) ?? list.querySelector<HTMLElement>(OPTION);
    if (next !== stop) {
      if (stop) stop.tabIndex = -1;
      if (next) next.tabIndex = 0;
      stop = next;
    }
    // With nothing to choose in it, it is only a group of things.
    const now = next ? role : "group";
    if (role && list.getAttribute("role") !== now) list.setAttribute("role", now);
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

/**
 * The pressable row to which a key leads from this one in its list: a neighbour, the first or the last.
 * Rows may stand in wrappers.
 */
export function rowBy(key: string, row: Element): HTMLElement | undefined {
  const down = key === "ArrowDown" || key === "Home";
  if (key === "Home" || key === "End") return outermost(row.closest(LIST), down);
  const step = down ? "nextElementSibling" : "previousElementSibling";
  for (let at: Element | null = row; at && !at.matches(LIST); at = at.parentElement) {
    for (let beside = at[step]; beside; beside = beside[step]) {
      if (beside.matches(OPTION)) return beside as HTMLElement;
      const inside = outermost(beside, down);
      if (inside) return inside;
    }
  }
  return undefined;
}

function outermost(around: Element | null, first: boolean): HTMLElement | undefined {
  const rows = [...(around?.querySelectorAll<HTMLElement>(OPTION) ?? [])];
  return first ? rows[0] : rows.at(-1);
}
