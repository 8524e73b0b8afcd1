import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { lstat, mkdir, readlink, symlink, unlink } from "node:fs/promises";
import { join } from "node:path";
import { app } from "electron";
import { installed, resource } from "../installation";
import { lasting } from "../lasting-file";
import { surroundings } from "../surroundings";
import { isNodeScript } from "./node-script";

/** The server program: this computer's own, whichever system's ways the shell follows. */
function binary(): string {
  const own = resource("bin", "quarn.exe");
  return process.platform === "win32" && existsSync(own) ? own : resource("bin", "quarn");
}

/** What to start for a command of the server program; none where that is missing. */
export function serverCommand(args: string[]) {
  const program = binary();
  if (!existsSync(program)) return undefined;
  if (!isNodeScript(program)) return { file: program, args, env: process.env };
  const env = { ...process.env, ELECTRON_RUN_AS_NODE: "1" };
  return { file: process.execPath, args: [program, ...args], env };
}

/** Starts the program and logs what it says; gives none where it is missing. */
export function startBinary(
  args: string[],
  log: (text: Uint8Array) => void,
  env: Record<string, string> = {},
): ChildProcess | undefined {
  const command = serverCommand(args);
  if (!command) return undefined;
  const child = spawn(command.file, command.args, {
    stdio: ["pipe", "pipe", "pipe"],
    windowsHide: true,
    env: { ...command.env, ...env },
  });
  // One that could not be started may have no outputs; its error is on the way.
  child.stdout?.on("data", log);
  child.stderr?.on("data", log);
  return child;
}

/** Whether the program is made a command of this person's terminal. */
export const hasCommand = (): boolean => installed() && surroundings.platform !== "win32";

/** Makes it one; a file that is not our link stays. */
export async function linkCommand(folder = join(app.getPath("home"), ".local", "bin")) {
  if (!hasCommand()) return;
  const link = join(folder, "quarn");
  try {
    const program = await lasting("bin", "quarn");
    await mkdir(folder, { recursive: true });
    const there = await lstat(link).catch(() => undefined);
    if (there && !there.isSymbolicLink()) return;
    if (there && (await readlink(link)) === program) return;
    if (there) await unlink(link);
    await symlink(program, link);
  } catch {
    // The terminal is an extra.
  }
}
