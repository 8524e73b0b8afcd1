/*
 * Words what a plate takes with it from its count of parts and, only while it is queued, its count
 * of prints.
 */
import { type Bed, BedState } from "../../protocol";

/** What goes when a plate is deleted, in sentences. */
export function lostWith({ items, queued, state }: Bed): string {
  const words: string[] = [];
  if (items.length === 1) words.push("Its part comes off with it.");
  else if (items.length > 1) words.push(`Its ${items.length} parts come off with it.`);
  // A queued plate with a count below 2 gets the singular.
  if (state === BedState.QUEUED && queued > 1)
    words.push(`Its ${queued} queued prints go with it.`);
  else if (state === BedState.QUEUED) words.push("Its queued print goes with it.");
  return [...words, "What it printed stays in the history. Undo brings it back."].join(" ");
}
