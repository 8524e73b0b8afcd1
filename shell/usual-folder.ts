import { join, relative } from "node:path";
import { app } from "electron";

/**
 * Where a person's downloads or documents lie. On a Linux home that names no such folders, Electron
 * takes the home itself for them.
 */
export function usualFolder(name: "Desktop" | "Documents" | "Downloads"): string {
  const home = app.getPath("home");
  const told = app.getPath(name.toLowerCase() as Lowercase<typeof name>);
  return relative(home, told) === "" ? join(home, name) : told;
}
