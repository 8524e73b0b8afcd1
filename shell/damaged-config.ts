import { existsSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { PRIVATE, textIn } from "./files";
import { userFile } from "./installation";
import { objectIn, textOf } from "./json";

/**
 * Without its settings record an owner would be a newcomer. So a copy of the last one that could be
 * read lies beside it.
 */

const NAMES = ["account", "hosting", "server", "token", "device"];

/** Shorter tokens may have been typed. */
const TOKEN = 16;

const copyFile = () => userFile("config.json.copy");

/** A single bit is another, as a disk may leave it. */
function isSlip(now: string, was: string): boolean {
  if (now.length !== was.length) return false;
  const changes = [...now].map((_, at) => now.charCodeAt(at) ^ was.charCodeAt(at)).filter(Boolean);
  const [bits = 0] = changes;
  return changes.length === 1 && (bits & (bits - 1)) === 0;
}

/** Whoever edits an address by hand may well change a single digit. */
const withoutDigits = (server: string) => server.replace(/\d/g, "0");

/**
 * Whether a text is no settings record any more. One written by hand may lack anything, and is told
 * from a damaged one by the copy of what was there before.
 */
export function isDamaged(text: string, copy = textIn(copyFile())): boolean {
  const found = objectIn(text);
  if (!found) return true;
  const lost = NAMES.filter((name) => !Object.hasOwn(found, name));
  if (Object.keys(found).some((name) => lost.some((known) => isSlip(name, known)))) return true;
  const before = objectIn(copy);
  const [server, token] = [textOf(found.server), textOf(found.token)];
  const [oldServer, oldToken] = [textOf(before?.server), textOf(before?.token)];
  // Each token opens one quarn. Whoever goes to another changes both.
  return (
    (server === oldServer && token.length >= TOKEN && isSlip(token, oldToken)) ||
    (token === oldToken && isSlip(withoutDigits(server), withoutDigits(oldServer)))
  );
}

/** A record for the quarn whose data lies on this computer; empty when there is none. */
export const ownQuarn = () => (existsSync(userFile("host", "records")) ? "{}\n" : "");

/** Has a later start go on with these settings when the file is damaged by then. */
export function keepCopy(text: string): void {
  try {
    if (textIn(copyFile()) !== text) writeFileSync(copyFile(), text, { mode: PRIVATE });
  } catch {
    // The file itself is what counts.
  }
}

/**
 * The settings text, which may have been written by hand. In place of a damaged one, which is kept
 * aside, come the settings before it, or those of the quarn on this computer.
 */
export function settingsText(): string {
  const file = userFile("config.json");
  const text = readFileSync(file, "utf8");
  const copy = textIn(copyFile());
  if (!isDamaged(text, copy)) {
    keepCopy(text);
    return text;
  }
  const instead = isDamaged(copy, "") ? ownQuarn() : copy;
  if (!instead) return text;
  const when = new Date().toISOString().slice(0, 19).replace("T", " ").replaceAll(":", "-");
  try {
    renameSync(file, `${file} damaged ${when}`);
    writeFileSync(file, instead, { mode: PRIVATE });
  } catch (error) {
    console.error("config.json is damaged, and stays so:", error);
  }
  return instead;
}
