import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ShortcutDetails } from "electron";

/** Windows shows notifications only of what is in its start menu, so Electron's program adds itself. */
export function addShortcut(appData: string): void {
  const menu = join(appData, "Microsoft/Windows/Start Menu/Programs");
  mkdirSync(menu, { recursive: true });
  writeFileSync(join(menu, "Electron.lnk"), JSON.stringify({ target: process.execPath }));
}

export const readShortcutLink = (file: string): ShortcutDetails =>
  JSON.parse(readFileSync(file, "utf8"));
