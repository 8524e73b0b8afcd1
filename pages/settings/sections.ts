/*
 * Decides which sections of the settings a computer has and which one opens. An ordered table
 * pairs each section with a test on the computer's facts, and filtering keeps that order. The
 * opening section is then looked up in the filtered list, so a remembered one that no longer
 * applies gives way to the account.
 */
import type { ComputerFacts } from "../../bridge/records";

const always = () => true;
const configured = (facts: ComputerFacts) => facts.configured;

/** Every section of the settings, in order, and which computers have it. */
const ALL = [
  { id: "account", label: "Account", has: always },
  {
    id: "computers",
    label: "Computers",
    // Being signed in is enough, even before the computer is configured.
    has: (facts) => Boolean(facts.account) || facts.configured,
  },
  { id: "printers", label: "Printers", has: configured },
  { id: "stats", label: "Stats", has: configured },
  { id: "changers", label: "Plate changers", has: configured },
  { id: "slicing", label: "Slicing", has: configured },
  { id: "defaults", label: "Print defaults", has: configured },
  { id: "notifications", label: "Notifications", has: configured },
  { id: "watching", label: "Watching prints", has: configured },
  { id: "onshape", label: "Onshape", has: configured },
  {
    id: "extension",
    label: "Chrome extension",
    has: (facts) => facts.configured && facts.platform !== "win32",
  },
  { id: "controls", label: "3D controls", has: configured },
  { id: "computer", label: "This computer", has: (facts) => !facts.account || facts.configured },
  { id: "files", label: "Files", has: configured },
  { id: "updates", label: "Updates", has: always },
  { id: "privacy", label: "Privacy", has: always },
] as const satisfies { id: string; label: string; has: (facts: ComputerFacts) => boolean }[];

/**
 * The literal ids survive because the table is `as const`; without it this would widen to string.
 */
export type SectionId = (typeof ALL)[number]["id"];

interface SettingsSection {
  id: SectionId;
  label: string;
}

export function sectionsOf(facts: ComputerFacts): SettingsSection[] {
  return ALL.filter(({ has }) => has(facts)).map(({ id, label }) => ({ id, label }));
}

/** The section to open: where another quarn is joined if that was asked for, else the one kept. */
export function chosenSection(
  sections: SettingsSection[],
  kept: string | undefined,
  joining: boolean,
): SectionId {
  // An id that is missing from the list gives undefined, which lets the next choice be tried.
  const found = (wanted: string | undefined) => sections.find(({ id }) => id === wanted)?.id;
  // "account" is a valid last resort because its test passes for every computer.
  return (joining ? found("computer") : undefined) ?? found(kept) ?? "account";
}
