/*
 * Looks for a Chromium executable, first in the folders of PATH and then in the usual install
 * locations.
 */
import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

const NAMES = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "chrome"];
const ELSEWHERE = [
  "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
  "/Applications/Chromium.app/Contents/MacOS/Chromium",
  `${process.env.PROGRAMFILES}\\Google\\Chrome\\Application\\chrome.exe`,
];

function runs(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** The Chromium that QUARN_BROWSER names, or else the first that this computer has, `wanted` before all. */
export function findChromium(wanted = "chromium"): string | undefined {
  const given = process.env.QUARN_BROWSER;
  // A browser named here is final: if it can't be run, the result is undefined and no search
  // follows.
  if (given) return runs(given) ? given : undefined;
  const folders = (process.env.PATH ?? "").split(delimiter);
  // Names outrank folders: `wanted` is tried in every folder before the next name is tried in any.
  return [
    ...[wanted, ...NAMES].flatMap((name) => folders.map((folder) => join(folder, name))),
    ...ELSEWHERE,
  ].find(runs);
}
