// @vitest-environment jsdom
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { FilePlaceSchema } from "../../protocol";
import { computer, setComputer } from "../data/computer.svelte";
import { keptMenu } from "./file-place";

test("a kept file can be copied from and shown only where that is possible", () => {
  // Without a place, `keptMenu` gets undefined. The platform is fixed because the label for
  // showing a file depends on it.
  const menu = (hosting: boolean, place?: MessageInitShape<typeof FilePlaceSchema>) => {
    setComputer({ ...computer(), hosting, platform: "linux" });
    return keptMenu(place && create(FilePlaceSchema, place)).map(({ label }) => label);
  };
  const path = "/data/a.jpg";
  expect(menu(true)).toEqual(["Download…"]);
  // An empty message has "" for both path and location, so there is nothing to copy.
  expect(menu(true, {})).toEqual(["Download…"]);
  expect(menu(true, { path })).toEqual(["Download…", "Copy path", "Show in your file manager"]);
  expect(menu(false, { path })).toEqual(["Download…", "Copy path"]);
  // The path of a missing file can still be copied, but not shown.
  expect(menu(true, { path, missing: true })).toEqual(["Download…", "Copy path"]);
  expect(menu(true, { elsewhere: "on Backup" })).toEqual(["Download…", "Copy location"]);
});
