/*
 * Finds an installed OpenSCAD, has it write a mesh into a temporary folder and uploads that under
 * the source's name. The result is a file, an error in words, or missing if there is no program;
 * failures along the way become errors instead of being thrown. The temporary folder is removed in
 * each case.
 */
import { spawn } from "node:child_process";
import { mkdtemp, readdir, rm, stat } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import { basename, delimiter, dirname, extname, join } from "node:path";
import type { ScadResult } from "../bridge/records";
import { messageOf } from "./forwarding/network-errors";
import { upload } from "./local-files";
import { clock, surroundings } from "./surroundings";

/** The longest OpenSCAD may work at one file. */
const LONGEST = 3 * 60 * 1000;
/**
 * In characters, counted from the end, where the reason for a failure is looked for.
 */
const MOST_SAID = 4000;

/** Has OpenSCAD make a mesh of its source and sends that to the quarn. */
export async function renderScad(path: string): Promise<ScadResult> {
  let folder: string | undefined;
  try {
    const program = await findOpenScad();
    if (!program) return { missing: true };
    // A folder for each run keeps two runs from writing the same out.stl.
    folder = await mkdtemp(join(tmpdir(), "quarn-scad-"));
    const mesh = join(folder, "out.stl");
    const error = await run(program, path, mesh);
    if (error) return { error };
    // The upload is awaited here because the folder is removed right after. "Box.scad" is sent as
    // "Box.stl".
    return { file: await upload(mesh, `${basename(path, extname(path))}.stl`, path) };
  } catch (failure) {
    return { error: messageOf(failure) };
  } finally {
    // A folder that cannot be removed must not replace the result.
    if (folder) await rm(folder, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
  }
}

async function findOpenScad(): Promise<string | undefined> {
  // The first place with a file wins, so the order of the list is the order of preference. A place
  // that cannot be read counts as absent.
  for (const place of await placesOf(surroundings.platform))
    if ((await stat(place).catch(() => undefined))?.isFile()) return place;
  return undefined;
}

async function placesOf(platform: NodeJS.Platform): Promise<string[]> {
  // Empty entries of PATH are dropped, since joining one would give a bare name, looked up in the
  // current folder.
  const onPath = (name: string) =>
    (process.env.PATH ?? "")
      .split(delimiter)
      .filter(Boolean)
      .map((folder) => join(folder, name));
  if (platform === "darwin")
    return [
      ...(await bundles("/Applications")),
      ...(await bundles(join(homedir(), "Applications"))),
      "/opt/homebrew/bin/openscad",
      "/usr/local/bin/openscad",
      ...onPath("openscad"),
    ];
  if (platform === "win32")
    return [
      "C:\\Program Files\\OpenSCAD\\openscad.com",
      "C:\\Program Files\\OpenSCAD\\openscad.exe",
      "C:\\Program Files (x86)\\OpenSCAD\\openscad.com",
      ...onPath("openscad.com"),
    ];
  return [
    "/usr/bin/openscad",
    "/usr/local/bin/openscad",
    "/snap/bin/openscad",
    ...onPath("openscad"),
  ];
}

/** The program inside every application bundle of OpenSCAD. */
async function bundles(folder: string): Promise<string[]> {
  // A folder that does not exist has no bundles.
  const names = await readdir(folder).catch(() => []);
  return names
    .filter((name) => /^openscad.*\.app$/i.test(name))
    .sort()
    .map((name) => join(folder, name, "Contents", "MacOS", "OpenSCAD"));
}

/** Answers why there is no mesh, or an empty text. */
function run(program: string, source: string, mesh: string): Promise<string> {
  return new Promise((resolve) => {
    // No shell is involved, so spaces in paths need no quoting. Standard output is ignored, as an
    // unread pipe could fill up and block the program.
    const child = spawn(program, ["-o", mesh, source], {
      cwd: dirname(source),
      stdio: ["ignore", "ignore", "pipe"],
      windowsHide: true,
    });
    let said = "";
    child.stderr.setEncoding("utf8").on("data", (text: string) => {
      said = (said + text).slice(-MOST_SAID);
    });
    // The kill leads to a close event later, but the promise is settled by then and keeps this
    // message.
    const limit = clock.setTimeout(() => {
      child.kill();
      resolve("OpenSCAD took more than three minutes to make a mesh of it and was stopped");
    }, LONGEST);
    child.once("error", ({ message }) => {
      clock.clear(limit);
      resolve(`OpenSCAD could not be run: ${message}`);
    });
    // Waits for close rather than exit, so all of the error output has been read.
    child.once("close", (code, signal) => {
      clock.clear(limit);
      const lines = said.split(/\r?\n/).filter((line) => line.trim());
      // The code is null if a signal ended the program, and the signal is named instead.
      const why = lines.slice(-3).join(" ").trim() || `it stopped with code ${code ?? signal}`;
      resolve(code === 0 ? "" : `OpenSCAD could not make a mesh of it: ${why}`);
    });
  });
}
