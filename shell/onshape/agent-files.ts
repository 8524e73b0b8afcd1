import { existsSync, mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { textIn } from "../files";
import { userFile } from "../installation";
import { objectIn } from "../json";

const GB = 2 ** 30;

/** Where the agent keeps files of Onshape, and how many bytes at most; `text` is what a person set. */
export function keepPlace(text: string, userData: string) {
  const { dir, maxGB } = objectIn(text) ?? {};
  return {
    folder: typeof dir === "string" && dir.startsWith("/") ? dir : join(userData, "onshape"),
    limit: Math.round(
      (typeof maxGB === "number" && Number.isFinite(maxGB) && maxGB > 0 ? maxGB : 20) * GB,
    ),
  };
}

/** Tells the agent where to keep files; nothing while there is no such folder, as on a missing drive. */
export function onshapeKeepEnv(): Record<string, string> {
  const { folder, limit } = keepPlace(textIn(userFile("onshape-keep.json")), userFile());
  try {
    if (!existsSync(dirname(folder))) return {};
    mkdirSync(folder, { recursive: true });
    return { QUARN_ONSHAPE_KEEP: folder, QUARN_ONSHAPE_KEEP_MAX: String(limit) };
  } catch {
    return {};
  }
}
