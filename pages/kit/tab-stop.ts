/** A row that can be pressed. */
export const OPTION = '[role="option"], [role="row"][aria-selected]';
const CHOSEN = ':is([role="option"], [role="row"])[aria-selected="true"]';
const LIST = '[role="listbox"], [role="grid"]';

/** Gives an element the focus, and scrolls only as far as it is out of sight. */
export function focusInSight(element: HTMLElement | undefined): void {
  element?.focus({ preventScroll: true });
  element?.scrollIntoView?.({ block: "nearest" });
}

/**
 * Lets the Tab key reach one row of a list: the chosen one, else the first that can be pressed.
 * Rows come, go and are chosen without a word to their list, so it looks for itself. Whatever loses
 * the focus by being moved has it again; when it is gone, its row or the one in its place does.
 */
export function tabStop(list: HTMLElement): () => void {
  let stop: HTMLElement | null = null;
  let focused: HTMLElement | undefined;
  let row: HTMLElement | null = null;
  let place = -1;

  const role = list.getAttribute("role") ?? "";
  const settle = (changes: MutationRecord[]) => {
    const next = list.querySelector<HTMLElement>(CHOSEN) ?? list.querySelector<HTMLElement>(OPTION);
    if (next !== stop) {
      if (stop) stop.tabIndex = -1;
      if (next) next.tabIndex = 0;
      stop = next;
    }
    // With nothing to choose in it, it is only a group of things.
    const now = next ? role : "group";
    if (role && list.getAttribute("role") !== now) list.setAttribute("role", now);
    if (row) follow(changes.flatMap(({ removedNodes }) => [...removedNodes]));
  };
  const follow = (removed: Node[]) => {
    const rows = [...list.querySelectorAll<HTMLElement>(OPTION)];
    const at = row ? rows.indexOf(row) : -1;
    if (at >= 0) place = at;
    const lost = removed.some((node) => node.contains(focused ?? null));
    if (!lost || document.activeElement !== document.body) return;
    const heir = [focused, row].find((one) => one?.isConnected) ?? rows[place] ?? rows.at(-1);
    focusInSight(heir);
  };
  const enter = ({ target }: FocusEvent) => {
    focused = target as HTMLElement;
    row = focused.closest<HTMLElement>(OPTION);
    if (row) follow([]);
  };
  /** What is taken out of the page loses the focus as well, and that is still to be followed. */
  const leave = ({ target }: FocusEvent) =>
    queueMicrotask(() => {
      settle(observer.takeRecords());
      if (focused === target && document.activeElement !== target) row = null;
    });

  const observer = new MutationObserver(settle);
  observer.observe(list, {
    subtree: true,
    childList: true,
    attributes: true,
    attributeFilter: ["aria-selected", "role"],
  });
  list.addEventListener("focusin", enter);
  list.addEventListener("focusout", leave);
  settle([]);
  return () => {
    observer.disconnect();
    list.removeEventListener("focusin", enter);
    list.removeEventListener("focusout", leave);
  };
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
