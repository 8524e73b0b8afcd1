/*
 * Checks how library entries become the text and fields of a file list. Entries are built from the
 * protocol schema with a few defaults, then passed through partLine for the single line or
 * partItems for whole items. The expected strings pin the wording, the separators and the
 * fallbacks for sources that are only partly known.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { EntrySchema, FileKind } from "../../../protocol";
import { partItems, partLine } from "./part-items";

const entry = (init: MessageInitShape<typeof EntrySchema>) =>
  create(EntrySchema, { id: "a", revisionCount: 1, ...init });

test("a part in one line", () => {
  const onshape = { documentName: "Rig", elementName: "Bracket studio" };
  // In the first path the slash is at 6, which gives the computer Studio and the path
  // /parts/clip.stl. A slash at 0 or none at all names no computer, so both of those fall back to
  // the same words.
  const lines = [
    { path: "Studio/parts/clip.stl", revisionCount: 2, printCount: 3 },
    { path: "/clip.stl" },
    { path: "clip.stl" },
    { onshape: { ...onshape, workspaceName: "main" } },
    { onshape: { ...onshape, versionName: "V2", configuration: "M4" } },
    { onshape: {} },
  ].map((init) => partLine(entry(init)));
  expect(lines).toEqual([
    "2 revisions · printed 3 times · Studio · /parts/clip.stl",
    "1 revision · not printed · A file added by its name",
    "1 revision · not printed · A file added by its name",
    "1 revision · not printed · Onshape · Rig › Bracket studio · main branch",
    "1 revision · not printed · Onshape · Rig › Bracket studio · version V2, M4",
    "1 revision · not printed · Onshape · a pinned state",
  ]);
});

test("parts as items, in a narrow list with their tags in words and without a size", () => {
  const part = entry({
    kind: FileKind.STEP,
    tags: ["pla", "clip"],
    latest: { size: 5n, createdAt: 7n, thumbnailSha256: "ab" },
  });
  const [wide] = partItems([part]);
  expect([wide?.kind, wide?.size, wide?.changed, wide?.picture]).toEqual([
    "STEP file",
    5,
    7,
    "api://quarn/blobs/ab",
  ]);
  const [narrow] = partItems([part], true);
  // The first 23 characters end just after the revision count, enough to show that the tags come
  // before the usual line.
  expect([narrow?.size, narrow?.note?.slice(0, 23)]).toEqual([
    undefined,
    "pla, clip · 1 revision ",
  ]);
});
