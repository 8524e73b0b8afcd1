/*
 * Runs renderScad with small shell scripts in the place of OpenSCAD, within one temporary folder
 * per test. The upload is mocked to return the mesh's content, so a test can see which file was
 * sent and under what name.
 */
import { chmodSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { renderScad } from "./openscad";
import { surroundings } from "./surroundings";

vi.mock("electron", () => ({}));
vi.mock("./local-files", () => ({
  // Reads the file during the call, as renderScad deletes it afterwards.
  upload: async (path: string, name: string, at: string) => {
    const { readFileSync } = await import("node:fs");
    return { mesh: readFileSync(path, "utf8"), name, path: at };
  },
}));

let folder = "";
const source = () => join(folder, "Box.scad");

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "quarn-openscad-"));
  writeFileSync(source(), "cube(1);");
  vi.stubEnv("PATH", `${folder}:/usr/bin:/bin`);
  // Puts the folder that renderScad makes inside this one, where a test can see whether it was
  // removed.
  vi.stubEnv("TMPDIR", folder);
  // None of this system's usual places exist here, whatever the computer has installed.
  vi.spyOn(surroundings, "platform", "get").mockReturnValue("win32");
  return () => rmSync(folder, { recursive: true });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

/** Puts an OpenSCAD on the search path. */
function install(script: string) {
  // The name that the search looks for on the path under win32.
  const program = join(folder, "openscad.com");
  writeFileSync(program, `#!/bin/sh\n${script}\n`);
  chmodSync(program, 0o755);
}

test("the mesh goes to the quarn in the source's name", async () => {
  // The arguments are -o, the mesh and the source. Reading the source by its bare name works only
  // if the program runs in the source's folder.
  install('cat "$(basename "$3")" > "$2"');
  expect(await renderScad(source())).toEqual({
    file: { mesh: "cube(1);", name: "Box.stl", path: source() },
  });
  expect(readdirSync(folder).sort()).toEqual(["Box.scad", "openscad.com"]);
});

test("without a mesh the person reads why", async () => {
  expect(await renderScad(source())).toEqual({ missing: true });
  // Of the four lines that are not blank the last three are kept, so "Compiling" is missing from
  // the message.
  install(
    "printf 'Compiling\\n\\nERROR: Parser error\\nin line 3\\n\\nCannot parse\\n' >&2; exit 1",
  );
  expect(await renderScad(source())).toEqual({
    error: "OpenSCAD could not make a mesh of it: ERROR: Parser error in line 3 Cannot parse",
  });
  // With nothing said, the exit code is the reason.
  install("exit 7");
  expect(await renderScad(source())).toEqual({
    error: "OpenSCAD could not make a mesh of it: it stopped with code 7",
  });
});

test("a source that takes too long is given up", async () => {
  // With exec the kill reaches sleep itself, not a shell that would leave it running.
  install("exec sleep 60");
  // Only the timeouts are faked; files and processes need the real event loop.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const rendered = renderScad(source());
  // The limit is set only after the search for the program, and time moved on before that would
  // not count.
  await vi.waitFor(() => expect(vi.getTimerCount()).toBeGreaterThan(0));
  vi.advanceTimersByTime(3 * 60 * 1000);
  expect(await rendered).toEqual({
    error: "OpenSCAD took more than three minutes to make a mesh of it and was stopped",
  });
});
