// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { afterEach, expect, test } from "vitest";
import { OnshapeRefSchema } from "../../protocol";
import {
  FROM_KEY,
  lasting,
  linkOf,
  onshapeUrl,
  onshapeVersion,
  PLACE_KEY,
  placeOf,
  showOnshape,
} from "./onshape-links";
import { recall, recallJson } from "./page-storage";

/**
 * Ids must be 24 lower-case hexadecimal digits to match, hence one digit repeated.
 */
const [doc, branch, element] = ["a", "b", "c"].map((digit) => digit.repeat(24));
const base = `https://cad.onshape.com/documents/${doc}`;

// The tests share one store; what one of them remembers must not reach the next.
afterEach(() => localStorage.clear());

test("a document's link gives its place, and the place its link", () => {
  const place = placeOf(`see ${base}/w/${branch}/e/${element}?x=1`, "folder");
  expect(place).toMatchObject({ folder: "folder", kind: "w", branch, element });
  expect(place && linkOf(place)).toBe(`${base}/w/${branch}`);
  expect(placeOf(base)).toMatchObject({ kind: "", branch: "", element: "" });
  const pinned = placeOf(`${base}/m/${branch}`);
  // A microversion is read into the place but left out of the link, which then leads to the
  // document alone.
  expect(pinned && linkOf(pinned)).toBe(base);
  // The pattern minds case, so the same address in capitals is no document's link.
  expect(placeOf(base.toUpperCase())).toBeUndefined();
  expect(linkOf({ folder: "", branch: "", kind: "", element: "" })).toBe("");
});

test("a link shown leads to its document, and what is none leaves the browser where it was", () => {
  showOnshape(`${base}/v/${branch}`);
  const shown = recallJson(PLACE_KEY);
  // A link without a document still sets the source of new parts, but the place kept before stays
  // as it was.
  showOnshape("https://example.com");
  expect(shown).toMatchObject({ doc: { id: doc }, kind: "v" });
  expect([recall(FROM_KEY), recallJson(PLACE_KEY)]).toEqual(["onshape", shown]);
});

test("only pictures of a fixed state last", () => {
  // The third link holds a version and a workspace; the workspace decides, since what it shows can
  // change.
  const links = [`/d/x/v/${branch}/e`, `/d/x/w/${branch}/e`, `/w/${branch}/v/${branch}/e`, ""];
  expect(links.map(lasting)).toEqual([true, false, false, false]);
});

test("a part's state in words and as an address", () => {
  const from = { documentId: doc, elementId: element, workspaceId: branch, workspaceName: "Main" };
  const part = create(OnshapeRefSchema, from);
  expect([onshapeUrl(part), onshapeVersion(part)]).toEqual([
    `${base}/w/${branch}/e/${element}`,
    "Main branch",
  ]);
  // With both ids set, the microversion goes into the address before the version. The words take
  // its first eight characters.
  const pinned = { ...part, microversion: "0123456789", versionId: "v" };
  expect(onshapeUrl(pinned)).toBe(`${base}/m/0123456789/e/${element}`);
  expect(onshapeVersion(pinned)).toBe("Main branch at 01234567");
  // A version's name stands alone, even though the workspace's name is still set.
  expect(onshapeVersion({ ...part, versionName: "V2" })).toBe("version V2");
  expect(onshapeVersion({ ...part, workspaceName: "" })).toBe("a pinned version");
});
