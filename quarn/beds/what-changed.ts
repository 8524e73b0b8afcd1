/*
 * Compares two lists of plates and puts the difference into a short phrase. Plates are paired by
 * id first, then parts by id across all plates, so that a part on another plate is told apart from
 * one that came or went. Parts that stayed on their plate are run through a table of tests, and
 * settings through a table of words. The findings are gathered in a fixed order of which the first
 * two are told, so that order decides what is left out.
 */
import type { Bed, BedItem, SliceSettings } from "../../protocol";

type Pair = readonly [was: BedItem, now: BedItem];

/**
 * JSON.stringify throws on a bigint, so each is turned into its digits first. A missing value
 * gives undefined, which equals another missing one.
 */
const text = (value: unknown) =>
  JSON.stringify(value, (_, part) => (typeof part === "bigint" ? `${part}` : part));

/**
 * Values are compared by their text, so equal nested objects and lists count as the same even when
 * they are different objects. Either side may be missing as a whole; its keys then count as
 * undefined.
 */
const differ = <T>(was: T | undefined, now: T | undefined, keys: readonly (keyof T)[]) =>
  keys.some((key) => text(was?.[key]) !== text(now?.[key]));

/** Millimetres and degrees that nobody sees. */
const UNSEEN = 0.01;

/** Where a part came to lie that had no place yet is no move of it. */
const isOff = ([{ placement: was }, { placement: now }]: Pair, key: "x" | "y" | "yawDegrees") =>
  was !== undefined && now !== undefined && Math.abs(was[key] - now[key]) > UNSEEN;

/**
 * Any difference in the rotation counts, but the yaw has to differ by more than UNSEEN: from 90 to
 * 90.005 is no turn.
 */
const isTurned = (pair: Pair) => differ(...pair, ["rotation"]) || isOff(pair, "yawDegrees");
/**
 * A part that was turned and shifted at once is told as turned only, so it is not counted twice.
 */
const isMoved = (pair: Pair) => !isTurned(pair) && (isOff(pair, "x") || isOff(pair, "y"));

const SUPPORTS = ["supports", "supportsOnlyMarked", "supportPaint"] as const;
const ENGRAVED = [
  ...["engrave", "uid", "engraveText", "engravePlace", "engraveChoice", "engraveDepth"],
  ...["versionMark", "codeMark", "textMarks"],
] as readonly (keyof BedItem)[];

/** What can befall parts that stay on their plate, the most telling first. */
const OF_PARTS: readonly [(pair: Pair) => boolean, (parts: string) => string][] = [
  [isMoved, (parts) => `moved ${parts}`],
  [isTurned, (parts) => `turned ${parts}`],
  [(pair) => differ(...pair, ["revisionId"]), (parts) => `updated ${parts}`],
  [(pair) => differ(...pair, ["color"]), (parts) => `changed the color of ${parts}`],
  [(pair) => differ(...pair, SUPPORTS), (parts) => `changed the supports of ${parts}`],
  [(pair) => differ(...pair, ENGRAVED), (parts) => `changed what is engraved in ${parts}`],
  [(pair) => differ(...pair, ["volumes"]), (parts) => `changed the volumes in ${parts}`],
  [(pair) => differ(...pair, ["overrides"]), (parts) => `changed the settings of ${parts}`],
];

/** The settings of a plate by the words that its page has for them. */
const SETTINGS: readonly [word: string, ...keys: (keyof SliceSettings)[]][] = [
  ["filament", "filament", "anyFilament"],
  ["color", "color"],
  ["process", "process"],
  ["supports", "supports"],
  ["infill", "infillPercent"],
  ["walls", "walls"],
  ["brim", "brim", "brimFromMm"],
  ["nozzle", "nozzle"],
  ["plate type", "plateType"],
  ["room between parts", "partGap"],
  ["settings", "overrides"],
];

const counted = (count: number, what: string) => `${count} ${what}${count === 1 ? "" : "s"}`;
const plates = (count: number) => (count === 1 ? "a plate" : `${count} plates`);

/** More than two would not be read. */
const inShort = (words: readonly string[]) => words.slice(0, 2).join(" and ");

/** What tells two versions of a set apart, in a few words for its history. */
export function whatChanged(before: readonly Bed[], after: readonly Bed[]): string {
  const former = new Map(before.map((bed) => [bed.id, bed]));
  const left = new Set(after.map(({ id }) => id));
  const stayed = after.flatMap((now) => {
    const was = former.get(now.id);
    return was ? [{ was, now }] : [];
  });
  // Every stayed plate comes from the later list, so the rest of that list is new: 3 plates of
  // which 2 stayed make 1.
  const made = after.length - stayed.length;
  const deleted = before.filter(({ id }) => !left.has(id)).length;

  const placesOf = (beds: readonly Bed[]) =>
    new Map(beds.flatMap(({ id, items }) => items.map((item) => [item.id, { id, item }] as const)));
  const [old, current] = [placesOf(before), placesOf(after)];
  // Those of plates that came or went are told with them.
  const removed = [...old].filter(([item, { id }]) => left.has(id) && !current.has(item)).length;
  // A new plate with three parts is told as "added a plate" only, since its id is not in the
  // former list.
  const added = [...current].filter(([item, { id }]) => former.has(id) && !old.has(item)).length;
  const kept = [...current].flatMap(([item, now]) => {
    const was = old.get(item);
    return was ? [{ was, now }] : [];
  });
  // Plates that came or went count here too: a part taken from a deleted plate to one that stayed
  // was moved, not removed.
  const elsewhere = kept.filter(({ was, now }) => was.id !== now.id).length;
  const pairs = kept
    .filter(({ was, now }) => was.id === now.id)
    .map(({ was, now }): Pair => [was.item, now.item]);

  const it = after.length > 1 ? "a plate" : "it";
  const [renamed] = stayed.filter(({ was, now }) => was.name !== now.name);
  const isSet = (keys: readonly (keyof SliceSettings)[]) =>
    stayed.some(({ was, now }) => differ(was.settings, now.settings, keys));
  // A plate's target and the model in its settings are told by the same word, ahead of the other
  // settings.
  const isAimed = stayed.some(
    ({ was, now }) => differ(was, now, ["target"]) || differ(was.settings, now.settings, ["model"]),
  );
  const set = [
    ...(isAimed ? ["the printers"] : []),
    ...SETTINGS.flatMap(([word, ...keys]) => (isSet(keys) ? `the ${word}` : [])),
  ];
  const told = [
    deleted > 0 && `deleted ${plates(deleted)}`,
    made > 0 && `added ${plates(made)}`,
    removed > 0 && `took off ${counted(removed, "part")}`,
    added > 0 && `added ${counted(added, "part")}`,
    renamed &&
      (renamed.now.name ? `renamed ${it} “${renamed.now.name}”` : `took the name off ${it}`),
    elsewhere > 0 && `moved ${counted(elsewhere, "part")} to another plate`,
    ...OF_PARTS.map(([isSo, say]) => {
      // A part can count under several tests: one that was moved and recolored is in both phrases.
      const count = pairs.filter(isSo).length;
      return count > 0 && say(counted(count, "part"));
    }),
    set.length > 0 && `changed ${inShort(set)}`,
  ];
  // Findings that do not apply are false or undefined and drop out here. With a plate deleted, two
  // parts added and a color changed, it gives "deleted a plate and added 2 parts". When nothing is
  // found, the joined text is empty and the general phrase stands in.
  return inShort(told.filter((words) => typeof words === "string")) || "changed the plates";
}
