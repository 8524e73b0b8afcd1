import type { BedItem } from "../../../protocol";
import { problemsSaid } from "../../beds/bed-words";

/** Why parts cannot print where they are, in the layout engine's words, by part. */
export type Problems = ReadonlyMap<string, string>;

/** What is said of one part, or the same of several. */
export interface Doubt {
  line: string;
  parts: number;
}

export function doubtsOf(items: readonly BedItem[], problems: Problems): Doubt[] {
  const parts = new Map<string, number>();
  for (const line of problemsSaid(items, problems)) parts.set(line, (parts.get(line) ?? 0) + 1);
  return [...parts].map(([line, parts]) => ({ line, parts }));
}
