export interface TipRow {
  color?: string | undefined;
  value: string;
  name: string;
}

/** What a card gives the chart inside it, to tell of the part that is pointed at. */
export interface ChartPointer {
  show(
    at: Pick<PointerEvent, "clientX" | "clientY">,
    heading: string,
    rows: readonly TipRow[],
  ): void;
  hide(): void;
}

const APART = 12;

/** Where a card's tip stands, in pixels: on the side of the pointer that has more room. */
export function besidePointer(x: number, y: number, width: number) {
  const top = Math.max(0, y - APART);
  return x / width < 0.55 ? { top, left: x + APART } : { top, right: width - x + APART };
}
