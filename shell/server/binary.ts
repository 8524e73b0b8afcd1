import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { lstat, mkdir, readlink, symlink, unlink } from "node:fs/promises";
import { join } from "node:path";
import type { Writable } from "node:stream";
import { app } from "electron";
import { installed, resource } from "../installation";
import { surroundings } from "../surroundings";

/** The server program: this computer's own, whichever system's ways the shell follows. */
export const binary = () => resource("bin", process.platform === "win32" ? "quarn.exe" : "quarn");

/** Starts the program and logs what it says; gives none where it is missing. */
export function startBinary(
  args: string[],
  log: () => Writable,
  env: Record<string, string> = {},
): ChildProcess | undefined {
  if (!existsSync(binary())) return undefined;
  const child = spawn(binary(), args, {
    stdio: ["pipe", "pipe", "pipe"],
    windowsHide: true,
    env: { ...process.env, ...env },
  });
  // One that could not be started may have no outputs; its error is on the way.
  child.stdout?.on("data", (text) => log().write(text));
  child.stderr?.on("data", (text) => log().write(text));
  return child;
}

/** Makes the program a command of this person's terminal; a file that is not our link stays. */
export async function linkCommand(folder = join(app.getPath("home"), ".local", "bin")) {
  if (!installed() || surroundings.platform === "win32") return;
  const link = join(folder, "quarn");
  try {
    await mkdir(folder, { recursive: true });
    const there = await lstat(link).catch(() => undefined);
    if (there && !there.isSymbolicLink()) return;
    if (there && (await readlink(link)) === binary()) return;
    if (there) await unlink(link);
    await symlink(binary(), link);
  } catch {
    // The terminal is an extra.
  }
}
