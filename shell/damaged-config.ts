import { readFileSync, renameSync, writeFileSync } from "node:fs";
import { PRIVATE, textIn } from "./files";
import { userFile } from "./installation";
import { objectIn } from "./json";

/**
 * Without its settings record an owner would be a newcomer. So a copy of the last one that could be
 * read lies beside it.
 */

const copyFile = () => userFile("config.json.copy");

/** Has a later start go on with these settings when the file is damaged by then. */
export function keepCopy(text: string): void {
  try {
    if (textIn(copyFile()) !== text) writeFileSync(copyFile(), text, { mode: PRIVATE });
  } catch {
    // The file itself is what counts.
  }
}

/** The settings text. In place of a damaged one, which is kept aside, come the settings before it. */
export function settingsText(): string {
  const file = userFile("config.json");
  const text = readFileSync(file, "utf8");
  if (objectIn(text)) {
    keepCopy(text);
    return text;
  }
  const copy = textIn(copyFile());
  if (!objectIn(copy)) return text;
  const when = new Date().toISOString().slice(0, 19).replace("T", " ").replaceAll(":", "-");
  try {
    renameSync(file, `${file} damaged ${when}`);
    writeFileSync(file, copy, { mode: PRIVATE });
  } catch (error) {
    console.error("config.json is damaged, and stays so:", error);
  }
  return copy;
}
