import { stripExt } from "../../bridge/file-names";
import type { BedItem } from "../../protocol";

/** What a bed without a name is called: after the parts on it. */
export function titleOf(items: readonly Pick<BedItem, "name">[]): string {
  const names = new Map<string, number>();
  for (const { name } of items) {
    const short = stripExt(name);
    names.set(short, (names.get(short) ?? 0) + 1);
  }
  const [first, second, ...more] = [...names];
  if (!first) return "Empty bed";
  if (!second) return first[1] > 1 ? `${first[0]} × ${first[1]}` : first[0];
  if (more.length === 0) return `${first[0]} and ${second[0]}`;
  return `${first[0]} and ${names.size - 1} others`;
}
