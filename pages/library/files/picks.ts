import type { FileItem } from "./items";

/** The items a person has picked. "Order" below is always the items as they are drawn. */
export interface Picks {
  readonly picked: ReadonlySet<string>;
  /** Where the arrow keys start from. */
  readonly focus?: string | undefined;
  /** Where a run made with Shift begins; it need not be picked any more. */
  readonly anchor?: string | undefined;
}

export type Order = readonly Pick<FileItem, "id">[];

export interface Modifiers {
  /** ⌘ or Control. */
  command: boolean;
  shift: boolean;
}

export const none: Picks = { picked: new Set() };

export const one = (id: string): Picks => ({ picked: new Set([id]), focus: id, anchor: id });

const placeOf = (order: Order, id: string | undefined) => order.findIndex((item) => item.id === id);

/** The picked item nearest to a place, the one after it before the one ahead of it. */
export function nearest(
  picked: ReadonlySet<string>,
  id: string | undefined,
  order: Order,
): string | undefined {
  const at = placeOf(order, id);
  if (at < 0) return order.find((item) => picked.has(item.id))?.id ?? [...picked][0];
  for (let far = 1; far < order.length; far++) {
    const found = [order[at + far], order[at - far]].find((item) => item && picked.has(item.id));
    if (found) return found.id;
  }
  return [...picked][0];
}

/** Picks everything from the anchor to an item, with `add` beside what is picked already. */
function runTo(picks: Picks, id: string, order: Order, add: boolean): Picks {
  const before = add ? picks.picked : [];
  const [from, to] = [placeOf(order, picks.anchor), placeOf(order, id)];
  if (from < 0 || to < 0) return { picked: new Set([...before, id]), focus: id, anchor: id };
  const run = order.slice(Math.min(from, to), Math.max(from, to) + 1).map((item) => item.id);
  return { picked: new Set([...before, ...run]), focus: id, anchor: picks.anchor };
}

function toggle({ picked: before, focus }: Picks, id: string, order: Order): Picks {
  const picked = new Set(before);
  if (!picked.delete(id)) return { picked: picked.add(id), focus: id, anchor: id };
  const stays = focus !== undefined && picked.has(focus);
  return { picked, focus: stays ? focus : nearest(picked, id, order), anchor: id };
}

export function click(picks: Picks, id: string, order: Order, held: Modifiers): Picks {
  if (held.shift) return runTo(picks, id, order, held.command);
  return held.command ? toggle(picks, id, order) : one(id);
}

/** Where an arrow key leads from an item, `columns` items to a line. */
export function target(
  key: string,
  focus: string | undefined,
  order: Order,
  columns: number,
): string | undefined {
  const from = placeOf(order, focus);
  if (from < 0) return order[0]?.id;
  const line = Math.max(1, columns);
  const step = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -line, ArrowDown: line }[key];
  return step === undefined ? undefined : order[from + step]?.id;
}

export function arrow(
  picks: Picks,
  key: string,
  order: Order,
  columns: number,
  { shift }: Modifiers,
): Picks {
  const to = target(key, picks.focus, order, columns);
  if (to === undefined) return picks;
  return shift && picks.anchor !== undefined ? runTo(picks, to, order, false) : one(to);
}

export function all({ focus, anchor }: Picks, order: Order): Picks {
  const first = focus ?? order[0]?.id;
  const ids = order.map(({ id }) => id);
  return {
    picked: new Set(first === undefined ? ids : [first, ...ids]),
    focus: first,
    anchor: focus === undefined ? first : anchor,
  };
}

/** The picks without what is not drawn any more: the very same ones when nothing is missing. */
export function keepDrawn(picks: Picks, order: Order): Picks {
  if (picks.picked.size === 0) return picks;
  const drawn = new Set(order.map(({ id }) => id));
  const picked = new Set([...picks.picked].filter((id) => drawn.has(id)));
  if (picked.size === picks.picked.size) return picks;
  const stays = picks.focus !== undefined && picked.has(picks.focus);
  const focus = stays ? picks.focus : nearest(picked, picks.focus, order);
  const anchored = picks.anchor !== undefined && drawn.has(picks.anchor);
  return { picked, focus, anchor: anchored ? picks.anchor : focus };
}
