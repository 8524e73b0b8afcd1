import type { ComputerFacts } from "../../bridge/records";

interface SettingsSection {
  id: string;
  label: string;
}

const always = () => true;
const configured = (facts: ComputerFacts) => facts.configured;

/** Every section of the settings, in order, and which computers have it. */
const ALL: (SettingsSection & { has: (facts: ComputerFacts) => boolean })[] = [
  { id: "account", label: "Account", has: always },
  {
    id: "computers",
    label: "Computers",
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
];

export function sectionsOf(facts: ComputerFacts): SettingsSection[] {
  return ALL.filter(({ has }) => has(facts)).map(({ id, label }) => ({ id, label }));
}

/** The section to open: where another quarn is joined if that was asked for, else the one kept. */
export function chosenSection(
  sections: SettingsSection[],
  kept: string | undefined,
  joining: boolean,
): string {
  const has = (wanted: string | undefined) => sections.some(({ id }) => id === wanted);
  if (joining && has("computer")) return "computer";
  return (has(kept) ? kept : sections[0]?.id) ?? "";
}
