import type { ComputerFacts } from "../../bridge/records";

// A page whose shell never answers behaves as on a Mac that is not set up.
let facts: ComputerFacts = $state.raw({
  server: "",
  device: "",
  configured: false,
  hosting: false,
  platform: "darwin",
  accent: "",
  version: "",
});

export function setComputer(heard: ComputerFacts): void {
  facts = heard;
  document.documentElement.classList.add(`platform-${heard.platform}`);
}

export function computer(): ComputerFacts {
  return facts;
}

export function isMac(): boolean {
  return facts.platform === "darwin";
}

/** A shortcut as this computer writes it: ⌘K or Ctrl+K. */
export function shortcut(key: string): string {
  return isMac() ? `⌘${key}` : `Ctrl+${key}`;
}

export function fileManager(): string {
  if (isMac()) return "Finder";
  return facts.platform === "win32" ? "File Explorer" : "your file manager";
}

/** The computer that holds the queue, as one says it to the person at this one. */
export function quarnsComputer(): string {
  return facts.configured && !facts.hosting ? "the computer that runs quarn" : "this computer";
}
