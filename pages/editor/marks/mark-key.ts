/*
 * Boils a part down to one string, so that comparing two strings tells whether marks placed
 * earlier still hold. The string is built on the first call for a part object and then looked up
 * by that object. Places, wherever they occur, are written by the same helper, so equal ones read
 * alike.
 */
import type { BedItem, MarkPlace } from "../../../protocol";
import { linesOf, type RegistryLine } from "../../../rules/registry-lines";

/**
 * Takes out tiny differences that would otherwise change the key: at 3 digits 1.0004 and 1 both
 * give 1, and -0.0001 joins as "0".
 */
const rounded = (value: number, digits: number) => Number(value.toFixed(digits));

function placeText(place: MarkPlace | undefined): string {
  // No place must read differently from one whose numbers are all 0.
  if (!place) return "-";
  const { x, y, z, uX, uY, uZ, normalX, normalY, normalZ, capHeight } = place;
  const numbers = [x, y, z, uX, uY, uZ, normalX, normalY, normalZ, capHeight];
  return numbers.map((value) => rounded(value, 3)).join();
}

const lineText = (line: RegistryLine | undefined) =>
  line ? [line.text, line.apart, placeText(line.place)].join(":") : "-";

/**
 * Held by object, not by id: a part has to be replaced by a new object when it changes, since one
 * altered in place would keep its old key. Entries go when their parts are collected.
 */
const keys = new WeakMap<BedItem, string>();

/** Changes with whatever a part's marks depend on. Where it lies on its plate is none of it. */
export function markKey(item: BedItem): string {
  let key = keys.get(item);
  if (key === undefined) {
    key = keyOf(item);
    keys.set(item, key);
  }
  return key;
}

function keyOf(item: BedItem): string {
  const { rotation } = item;
  const { version, codes } = linesOf(item);
  return [
    item.revisionId,
    rotation
      ? [rotation.x, rotation.y, rotation.z, rotation.w].map((value) => rounded(value, 6)).join()
      : "-",
    item.engrave ? "on" : "off",
    item.engraveChoice,
    item.engraveDepth,
    item.uid,
    item.engraveText,
    placeText(item.engravePlace),
    item.textMarks.map(({ id, text, place }) => [id, text, placeText(place)].join(":")).join(";"),
    [version, codes].map(lineText).join(";"),
  ].join("|");
}
