/*
 * Runs buf in the protocol folder, first to refuse a schema that is untidy or breaks the released
 * one, then either to compare or to write. The comparison generates everything into a temporary
 * folder and leaves the kept files alone. Writing comes last because it replaces the released
 * schema that the check for breaks reads.
 */
import { spawnSync } from "node:child_process";
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join, resolve } from "node:path";

/**
 * `npm run protocol` makes the TypeScript in protocol/gen anew and keeps the schema as released.
 * `npm run protocol -- check` only looks whether both are up to date. Either refuses a schema that
 * could no longer read what is stored in the released one.
 */
const RELEASED = "released.binpb";
const bin = resolve("node_modules/.bin");

function buf(...args: string[]) {
  // On Windows the commands in node_modules/.bin are scripts, which need a shell to start.
  const done = spawnSync("buf", args, {
    cwd: "protocol",
    stdio: "inherit",
    shell: process.platform === "win32",
    env: { ...process.env, PATH: `${bin}${delimiter}${process.env.PATH}` },
  });
  // An error means that buf never ran, which says nothing about the schema, so it is thrown
  // instead of returned as false.
  if (done.error) throw done.error;
  return done.status === 0;
}

/**
 * Names are relative to the folder, so the same file has the same key in both folders that are
 * compared.
 */
function files(folder: string): Map<string, string> {
  const names = readdirSync(folder, { recursive: true, encoding: "utf8" });
  return new Map(
    names
      .filter((name) => name.endsWith(".ts"))
      .map((name) => [name, readFileSync(join(folder, name), "utf8")]),
  );
}

function fail(why: string): never {
  console.error(why);
  process.exit(1);
}

if (!buf("lint") || !buf("format", "--diff", "--exit-code")) fail("The schema needs tidying.");
// Before the first release there is nothing to compare with. buf gets the bare name because it
// already runs inside protocol.
if (existsSync(join("protocol", RELEASED)) && !buf("breaking", "--against", RELEASED))
  fail("This would break stored files: append fields, and reserve the numbers of those that go.");

if (process.argv.includes("check")) {
  const fresh = mkdtempSync(join(tmpdir(), "quarn-protocol-"));
  try {
    if (
      !buf("generate", "--output", fresh) ||
      !buf("build", "--exclude-source-info", "-o", join(fresh, RELEASED))
    )
      fail("The schema could not be read.");
    const made = files(join(fresh, "gen"));
    const kept = files("protocol/gen");
    // Names from both sides count: a file that is only in one folder gives undefined on the other
    // and is listed too.
    const off = [...new Set([...made.keys(), ...kept.keys()])].filter(
      (name) => made.get(name) !== kept.get(name),
    );
    const released = readFileSync(join("protocol", RELEASED));
    if (!released.equals(readFileSync(join(fresh, RELEASED)))) off.push(RELEASED);
    if (off.length)
      fail(`Not made from the schema as it is: ${off.join(", ")}. Run "npm run protocol".`);
  } finally {
    rmSync(fresh, { recursive: true, force: true });
  }
} else if (!buf("generate") || !buf("build", "--exclude-source-info", "-o", RELEASED)) {
  fail("The schema could not be read.");
}
