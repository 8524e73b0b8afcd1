import { statSync } from "node:fs";
import { setImmediate } from "node:timers/promises";
import { StorageKind } from "../../protocol";
import { pathIn } from "../blobs";
import { libraryOf } from "../library/library";
import type { Quarn } from "../quarn";
import { filesOf } from "../queue/prints-kept";
import { filesByGroup } from "./file-folders";

/** What the files are there for, by their hashes. */
async function kindsOf(quarn: Quarn): Promise<Map<string, StorageKind>> {
  const kinds = new Map<string, StorageKind>();
  const mark = (kind: StorageKind, ...hashes: (string | undefined)[]) => {
    for (const hash of hashes) if (hash && !kinds.has(hash)) kinds.set(hash, kind);
  };
  const library = libraryOf(quarn);
  for await (const { id, onshape } of quarn.entries.unhurried())
    for (const revision of library.revisions(id)) {
      mark(StorageKind.PICTURES, revision.thumbnailSha256);
      const kind = onshape ? StorageKind.ONSHAPE : StorageKind.PARTS;
      mark(kind, revision.previewSha256, library.source(revision.id)?.sha256);
    }
  for await (const { summary } of quarn.slices.unhurried()) {
    mark(StorageKind.SLICES, summary?.meshSha256, summary?.review?.geometrySha256);
    mark(StorageKind.PICTURES, summary?.thumbnailSha256);
  }
  for await (const { timelapse } of quarn.jobs.unhurried())
    mark(StorageKind.TIMELAPSE, timelapse?.sha256);
  for (const { frames } of filesOf(quarn).everySeen()) {
    await setImmediate();
    mark(StorageKind.TIMELAPSE, ...frames.map((frame) => frame.sha256));
  }
  for await (const { pictureSha256 } of quarn.notifications.unhurried())
    mark(StorageKind.PICTURES, ...pictureSha256);
  return kinds;
}

/** How many files there are of each kind, and their size. Others are answered while it counts. */
export async function usesOf(quarn: Quarn) {
  const kinds = await kindsOf(quarn);
  const uses = new Map<StorageKind, { kind: StorageKind; files: bigint; bytes: bigint }>();
  const counted = new Set<string>();
  for (const place of quarn.blobs.places)
    for (const hashes of filesByGroup(place)) {
      await setImmediate();
      for (const hash of hashes) {
        const file = statSync(pathIn(place, hash), { throwIfNoEntry: false });
        if (!file || counted.has(hash)) continue;
        counted.add(hash);
        const kind = kinds.get(hash) ?? StorageKind.OTHER;
        const use = uses.get(kind) ?? { kind, files: 0n, bytes: 0n };
        use.files += 1n;
        use.bytes += BigInt(file.size);
        uses.set(kind, use);
      }
    }
  return {
    uses: [...uses.values()].sort((a, b) => a.kind - b.kind),
    /** Whether every file that is needed is here. */
    isWhole: [...kinds.keys()].every((hash) => counted.has(hash)),
  };
}
