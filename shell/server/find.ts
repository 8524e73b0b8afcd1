/*
 * Runs the server program's find command and reads the JSON it prints into a list sorted by name.
 * A missing program, a failed run and unreadable output all give an empty list, so a caller cannot
 * tell them from a network without quarns.
 */
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { quarnAddress } from "../../bridge/address";
import type { FoundQuarn } from "../../bridge/records";
import { textOf } from "../json";
import { serverCommand } from "./binary";

/** The quarns that answer on the local network; none when looking fails. */
export async function findQuarns(): Promise<FoundQuarn[]> {
  try {
    const command = serverCommand(["find", "--json"]);
    if (!command) return [];
    // Rejects when the program exits with an error, runs over five seconds or prints more than 1
    // MiB.
    const { stdout } = await promisify(execFile)(command.file, command.args, {
      env: command.env,
      timeout: 5000,
      killSignal: "SIGKILL",
      maxBuffer: 1024 * 1024,
      windowsHide: true,
    });
    return parseFound(stdout);
  } catch {
    return [];
  }
}

/** Reads the finder's list: each quarn once, by name. */
export function parseFound(text: string): FoundQuarn[] {
  let list: unknown;
  try {
    list = JSON.parse(text);
  } catch {
    return [];
  }
  if (!Array.isArray(list)) return [];
  const found = new Map<string, FoundQuarn>();
  for (const element of list) {
    const address = quarnAddress(textOf(element?.address));
    const id = textOf(element?.id);
    // The first entry with an id wins; without an id the address tells them apart. A null element
    // has no address and stops here, so the reads below need no check.
    if (!address || found.has(id || address)) continue;
    const name = textOf(element.name) || address;
    found.set(id || address, { address, id, name, version: textOf(element.version) });
  }
  return [...found.values()].sort((a, b) => a.name.localeCompare(b.name));
}
