import type { Entry, OnshapeRef } from "../../../protocol";
import { plural } from "../../data/formats";
import { kindName } from "../../data/names";
import { blobUrl } from "../../server/transport";
import type { FileItem } from "../files/items";

/** The library has no folders: every part lies at the top. In a narrow list the tags are in words. */
export function partItems(entries: readonly Entry[], narrow = false): FileItem[] {
  return entries.map((entry) => {
    const { id, name, kind, createdAt, onshape, tags, latest } = entry;
    const line = partLine(entry);
    return {
      id,
      name,
      changed: Number(latest?.createdAt ?? 0),
      added: Number(createdAt),
      size: latest && !narrow ? Number(latest.size) : undefined,
      kind: onshape ? "Onshape part" : `${kindName(kind)} file`,
      note: narrow && tags.length > 0 ? `${tags.join(", ")} · ${line}` : line,
      picture: latest?.thumbnailSha256 ? blobUrl(latest.thumbnailSha256) : undefined,
    };
  });
}

/** A part in one line: how often it was changed and printed, and where it comes from. */
export function partLine(entry: Entry): string {
  const { revisionCount, printCount } = entry;
  const printed = printCount > 0 ? `printed ${plural(printCount, "time")}` : "not printed";
  return [plural(revisionCount, "revision"), printed, sourceLine(entry)].join(" · ");
}

function sourceLine(entry: Entry): string {
  if (entry.onshape) {
    const { place, state } = onshapeWhere(entry.onshape);
    return ["Onshape", place, state].filter(Boolean).join(" · ");
  }
  const { computer, path } = fileWhere(entry);
  return computer ? `${computer} · ${path}` : BY_NAME;
}

/** Of a part whose file was on no computer that quarn knows. */
export const BY_NAME = "A file added by its name";

export function onshapeWhere(part: OnshapeRef): { place: string; state: string } {
  const { documentName, elementName, versionName, workspaceName, configuration } = part;
  const branch = workspaceName ? `${workspaceName} branch` : "a pinned state";
  const state = versionName ? `version ${versionName}` : branch;
  return {
    place: [documentName, elementName].filter(Boolean).join(" › "),
    state: [state, configuration].filter(Boolean).join(", "),
  };
}

/** The computer that a part's file lay on, and its path there; both empty when not known. */
export function fileWhere({ path }: Entry): { computer: string; path: string } {
  const slash = path.indexOf("/");
  if (slash < 1) return { computer: "", path: "" };
  return { computer: path.slice(0, slash), path: path.slice(slash) };
}
