export interface TableColumn {
  key: string;
  label: string;
  /** Only a screen reader is told the label. */
  unseen?: boolean;
  /** A grid track's size, as "52px" or "minmax(56px, 1fr)"; without one it shares the room left. */
  width?: string;
  /** Its cells stand at the right edge. */
  end?: boolean;
  sortable?: boolean;
  /** The header's tooltip. */
  title?: string;
}

export interface TableSort {
  key: string;
  descending: boolean;
}

const SHARE = "minmax(0, 1fr)";
const CHEVRON = "11px";

/** The grid's tracks, which the header and every row lie on. */
export function tracksOf(columns: readonly TableColumn[], opens: boolean): string {
  const widths = columns.map(({ width = SHARE }) => width);
  return (opens ? [...widths, CHEVRON] : widths).join(" ");
}
