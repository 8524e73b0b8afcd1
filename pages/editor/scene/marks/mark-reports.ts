import type { MarkPlace } from "../../../../protocol";

/** Names a mark: its part, and its id there. */
export interface MarkName {
  item: string;
  id: string;
}

/** What the marks of a scene tell the page. */
export interface MarkReports {
  /** A mark was taken to another place, or another size. */
  place: (item: string, id: string, uid: boolean, place: MarkPlace) => unknown;
  /** How large the mark is that is being sized; none once it is let go. */
  live: (mark: (MarkName & { cap: number }) | undefined) => void;
  /** The pointer chose a mark to edit, or none. */
  editing: (mark: MarkName | undefined) => void;
}
