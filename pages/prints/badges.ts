/*
 * Turns registry marks into the badges shown for parts, and into words about newer versions. Bed
 * items pass through a check that the registry knows them, while parts of a sliced plate are
 * labelled straight from their marks. Both kinds then go through the same step, which drops empty
 * labels and merges repeats. Texts are put together from pieces that may be empty, so a missing
 * one leaves no stray separator.
 */
import { stripExt } from "../../bridge/file-names";
import { type BedItem, PartMarkMode, type Registration, type SlicePart } from "../../protocol";
import { known } from "../../rules/registry-lines";

export interface ShownBadge {
  label: string;
  tone: "neutral" | "orange";
  tip: string;
}

/** The ways a registry line is cut. */
export const MODES = [
  { value: PartMarkMode.UNSPECIFIED, label: "Under the id" },
  { value: PartMarkMode.APART, label: "On its own" },
  { value: PartMarkMode.OFF, label: "Not cut" },
] as const;

/**
 * Empty words are left out before joining, so a version "" with the code "K1" gives "K1" without a
 * leading space.
 */
const join = (words: string[], by: string) => words.filter(Boolean).join(by);

export function badgeLabel(version: string, codes: string): string {
  return join([version, codes], " ");
}

export function newerWords({ newestMark, newestMessage }: Registration): string {
  return join([`${newestMark} is newer`, newestMessage], ": ");
}

/**
 * Gives nothing for a part that the registry does not know or that has no mark at all, so callers
 * must expect undefined.
 */
export function shownOf(registration: Registration | undefined, name = ""): ShownBadge | undefined {
  if (!known(registration)) return undefined;
  const { versionMark, codeMark, variant, versionMessage } = registration;
  const label = badgeLabel(versionMark, codeMark);
  if (!label) return undefined;
  const newer = registration.behind ? newerWords(registration) : "";
  // The inner join keeps name and variant together as one sentence: "lid", no variant, "Thicker"
  // and a newer V3 give "lid. Thicker. V3 is newer: With a hinge".
  return {
    label,
    tone: registration.behind ? "orange" : "neutral",
    tip: join([join([name, variant], ", "), versionMessage, newer], ". "),
  };
}

/** Badges that say the same are one, and one without a label would be an empty spot. */
function gathered(badges: ShownBadge[]): ShownBadge[] {
  // A map keeps the order of insertion, so each badge stays where it first appeared.
  const seen = new Map<string, ShownBadge>();
  for (const badge of badges) {
    const key = badgeKey(badge);
    if (badge.label && !seen.has(key)) seen.set(key, badge);
  }
  return [...seen.values()];
}

/**
 * The pair is written as JSON so that different splits of the same letters stay apart. The tone is
 * not part of it: badges with equal label and tip count as one, and the first one's tone stays.
 */
export function badgeKey({ label, tip }: ShownBadge): string {
  return JSON.stringify([label, tip]);
}

/** The badges of parts on a bed, first of those that have a newer version. */
export function itemBadges(items: BedItem[]): ShownBadge[] {
  const badges = items.map(({ registration, name }) => shownOf(registration, stripExt(name)));
  const shown = gathered(badges.filter((badge) => badge !== undefined));
  // Two filters instead of a sort keep the order of the items within each group.
  return [
    ...shown.filter(({ tone }) => tone === "orange"),
    ...shown.filter(({ tone }) => tone !== "orange"),
  ];
}

export function sliceBadges(parts: SlicePart[]): ShownBadge[] {
  return gathered(
    parts.map(({ name, copies, versionMark, codeMark }) => ({
      label: badgeLabel(versionMark, codeMark),
      tone: "neutral",
      tip: copies > 1 ? `${copies} × ${name}` : name,
    })),
  );
}

/** The parts that have a newer version, each once. */
export function behind(items: BedItem[]): { name: string; words: string }[] {
  // Keyed by entry, not by name, so two different parts of the same name are both listed. When an
  // entry comes again, its later words replace the earlier ones but keep their place.
  const entries = new Map<string, { name: string; words: string }>();
  for (const { entryId, name, registration } of items) {
    if (!known(registration) || !registration.behind) continue;
    const words = `${registration.versionMark} here, ${newerWords(registration)}`;
    entries.set(entryId, { name: stripExt(name), words });
  }
  return [...entries.values()];
}
