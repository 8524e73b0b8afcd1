#!/usr/bin/env node
// Runs tools/NAME.ts from a bare checkout: installs what the lock file names, then bundles and starts the tool.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";

const root = dirname(dirname(fileURLToPath(import.meta.url)));
process.chdir(root);

const [major = 0, minor = 0] = process.versions.node.split(".").map(Number);
if (major < 20 || (major === 20 && minor < 19)) {
  console.error(`quarn needs Node 20.19 or newer; this is ${process.versions.node}.`);
  process.exit(1);
}

const STAMP = "node_modules/.quarn-installed";

/** Holds other starts off while one installs: two `npm ci` at once destroy each other's work. */
function install() {
  const wanted = createHash("sha256").update(readFileSync("package-lock.json")).digest("hex");
  const current = () => existsSync(STAMP) && readFileSync(STAMP, "utf8") === wanted;
  if (current()) return;
  const lock = ".install-lock";
  for (let isTold = false; !taken(lock); ) {
    // One that was stopped has left it behind.
    if (!isHeld(lock)) {
      rmSync(lock, { recursive: true, force: true });
      continue;
    }
    if (!isTold) console.error("Another start is installing what quarn is built with…");
    isTold = true;
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 500);
  }
  let status = 0;
  try {
    if (current()) return;
    console.error("Installing what quarn is built with (once)…");
    const npm = process.platform === "win32" ? "npm.cmd" : "npm";
    const done = spawnSync(npm, ["ci", "--no-audit", "--no-fund", "--loglevel=error"], {
      stdio: ["ignore", 2, 2],
      shell: process.platform === "win32",
      env: { ...process.env, ELECTRON_SKIP_BINARY_DOWNLOAD: "1" },
    });
    status = done.status ?? 1;
    if (status === 0) writeFileSync(STAMP, wanted);
  } finally {
    rmSync(lock, { recursive: true, force: true });
  }
  if (status === 0) return;
  console.error("The packages could not be installed; npm says why above.");
  process.exit(status);
}

/**
 * Takes the lock, unless another start has it.
 * @param {string} lock
 */
function taken(lock) {
  try {
    writeFileSync(lock, String(process.pid), { flag: "wx" });
    return true;
  } catch (error) {
    if (Object(error).code !== "EEXIST" && !existsSync(lock)) throw error;
    return false;
  }
}

/** @param {string} lock */
function isHeld(lock) {
  const age = Date.now() - (statSync(lock, { throwIfNoEntry: false })?.mtimeMs ?? 0);
  // Its owner may not have signed it yet.
  if (age < 1000) return true;
  try {
    return age < 10 * 60_000 && runs(Number(readFileSync(lock, "utf8")));
  } catch {
    return false;
  }
}

/** @param {number} id */
function runs(id) {
  try {
    return id > 0 && process.kill(id, 0);
  } catch (error) {
    return Object(error).code !== "ESRCH";
  }
}

/** Ends this command with npm, which hands no signal on to what its shell started. */
function endWithNpm() {
  if (!process.env.npm_lifecycle_event || process.platform === "win32") return;
  const parent = process.ppid;
  const asked = ["-o", "ppid=,comm=", "-p", String(parent)];
  const { stdout } = spawnSync("ps", asked, { encoding: "utf8" });
  const [, above, name] = /(\d+) (.*)/.exec(stdout ?? "") ?? [];
  const npm = name?.endsWith("sh") ? Number(above) : parent;
  const gone = () => !runs(npm) || process.ppid !== parent;
  const timer = setInterval(() => {
    if (!gone()) return;
    clearInterval(timer);
    process.kill(process.pid, "SIGTERM");
  }, 500);
  timer.unref();
}

install();
endWithNpm();

const name = process.argv[2] ?? "";
if (!/^[a-z]+$/.test(name) || !existsSync(`tools/${name}.ts`)) {
  console.error(`There is no tool named "${name}".`);
  process.exit(1);
}
const { rolldown } = await import("rolldown");
const bundle = await rolldown({
  input: `tools/${name}.ts`,
  platform: "node",
  external: (id) => !id.startsWith(".") && !id.startsWith("/"),
});
// One file for each run: two tools started together never read each other's half-written one.
const file = join(root, "build/tools", `${name}-${process.pid}.mjs`);
await bundle.write({ file, format: "esm" });
process.on("exit", () => rmSync(file, { force: true }));
process.argv.splice(1, 2, file);
try {
  await import(pathToFileURL(file).href);
} catch (error) {
  // What is thrown on purpose is a sentence for whoever typed the command; a fault shows its trace.
  const { message, code } = Object(error);
  const sentence = Object(error).constructor === Error || String(code).startsWith("ERR_PARSE_ARGS");
  console.error(sentence ? message : error);
  process.exit(1);
}
