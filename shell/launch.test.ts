import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, test } from "vitest";
import { filesIn, linkIn, openingAt, routeOf, type Start } from "./launch";

/**
 * Document links take ids of exactly 24 lower-case hex digits, so the upper-case copy below is
 * refused.
 */
const id = "0123456789abcdef01234567";
const onshape = (path: string) =>
  `/bed/new?onshape=${encodeURIComponent(`https://cad.onshape.com/documents/${path}`)}`;

// At most two segments of up to 64 characters pass, so `/a/b/c` and 65 letters fail. In
// `printers:80` the port stays part of the host, which then matches no known one.
test.each([
  ["quarn://job/17?x=1", "/job/17?x=1"],
  ["quarn://printers/", "/printers"],
  ["quarn://library/parts/a_b-1", "/library/parts/a_b-1"],
  ["quarn://beds/anything?x=1", "/library/beds"],
  ["quarn://part/p1", "/library/parts/p1"],
  ["quarn://entry/e1/", "/bed/new?entry=e1"],
  ["quarn://onshape", "/bed/new?onshape="],
  [`quarn://onshape/documents/${id}/w/${id}/?x=1`, onshape(`${id}/w/${id}`)],
  [`quarn://onshape/documents/${id}/v/${id}/e/${id}`, onshape(`${id}/v/${id}/e/${id}`)],
  [`quarn://onshape/documents/${id.toUpperCase()}`, undefined],
  [`quarn://onshape/documents/${id}/e/${id}`, undefined],
  ["quarn://bed/new?entry=e1&copies=2", "/bed/new?entry=e1&copies=2"],
  ["quarn://entry", undefined],
  ["quarn://part/a/b", undefined],
  [`quarn://uid/${"a".repeat(65)}`, undefined],
  ["quarn://job/a/b/c", undefined],
  ["quarn://job/a.b", undefined],
  ["quarn://printers:80/", undefined],
  ["quarn://elsewhere", undefined],
  ["https://printers/", undefined],
  ["quarn:", undefined],
])("%s leads to %s", (link, route) => {
  expect(routeOf(link)).toBe(route);
});

test("a launch names files relative to where it was made", async () => {
  const folder = mkdtempSync(join(tmpdir(), "quarn-launch-"));
  for (const name of ["box.STL", "my box #1.3mf", "notes.txt", "-odd.stl"])
    writeFileSync(join(folder, name), "");
  mkdirSync(join(folder, "folder.stl"));
  // `-odd.stl` exists but reads as an option, `gone.stl` is missing and `folder.stl` is a folder,
  // so none of them is kept.
  const args = [".", "box.STL", "-odd.stl", "notes.txt", "gone.stl", "folder.stl", "quarn://a"];
  expect(await filesIn(args, folder)).toEqual([join(folder, "box.STL")]);
  // The address writes the space and `#` as `%20` and `%23`, which must be decoded to find the
  // file.
  const { href } = pathToFileURL(join(folder, "my box #1.3mf"));
  const given = await filesIn([href, "file://elsewhere/box.stl"], "/");
  expect(given).toEqual([join(folder, "my box #1.3mf")]);
  expect(linkIn([...args, "quarn://b"])).toBe("quarn://a");
  rmSync(folder, { recursive: true });
});

const byHand: Start = { files: [], link: "", atLogin: false, platform: "linux" };

test.each<[string, Partial<Start>, object | undefined]>([
  ["by hand", {}, { route: "/home" }],
  ["at login", { atLogin: true }, { route: "/home", minimized: true }],
  ["at login on macOS", { atLogin: true, platform: "darwin" }, undefined],
  ["at login, and asked for", { atLogin: true, wanted: "" }, { route: "/home" }],
  ["asked for at a route", { wanted: "/queue" }, { route: "/queue" }],
  ["after an update, was open", { afterUpdate: { open: true }, wanted: "/q" }, { route: "/home" }],
  ["after an update, was closed", { afterUpdate: { open: false }, wanted: "/q" }, undefined],
  [
    "with a link after an update",
    { link: "quarn://queue", afterUpdate: { open: false } },
    { route: "/queue" },
  ],
  ["with a link that leads nowhere", { link: "quarn://x", atLogin: true }, { minimized: true }],
  ["with a file and a link", { files: ["/a.stl"], link: "quarn://queue" }, { route: "/home" }],
])("started %s", (_how, start, opening) => {
  const found = openingAt("/home", { ...byHand, ...start });
  if (opening) expect(found).toMatchObject(opening);
  else expect(found).toBeUndefined();
});
