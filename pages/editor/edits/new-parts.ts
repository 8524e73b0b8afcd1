import { create } from "@bufbuild/protobuf";
import { type BedItem, BedItemSchema, type BroughtPart } from "../../../protocol";
import { having } from "../document/having";
import { rememberMesh } from "../engine-calls/meshes";
import { newId } from "./random-id";

/** Makes parts for a plate of what was just brought in, as many as were asked for. */
export function makeParts(brought: BroughtPart, copies: number): BedItem[] {
  const { entry, revision, meshSha256 } = brought;
  return Array.from({ length: Math.max(1, copies) }, () => {
    const id = newId();
    rememberMesh(id, meshSha256);
    return create(BedItemSchema, {
      id,
      entryId: entry?.id,
      revisionId: revision?.id,
      name: entry?.name,
      engrave: true,
      previewSha256: revision?.previewSha256,
      thumbnailSha256: revision?.thumbnailSha256,
      registration: revision?.registration,
    });
  });
}

/** A copy that is a part of its own: without a place, and with ids of its own. */
export function anotherCopy(item: BedItem): BedItem {
  return having(item, {
    id: newId(),
    placement: undefined,
    uid: "",
    uidCustom: false,
    textMarks: item.textMarks.map((mark) => ({ ...mark, id: newMarkId() })),
  });
}

/** An id for a new text mark of a part. */
export const newMarkId = () => newId().slice(0, 6);
