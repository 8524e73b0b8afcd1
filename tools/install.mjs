import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/**
 * Installs what a folder's lock file names; `what` that is gets told. Holds other starts off while one
 * does: two `npm ci` at once destroy each other's work.
 * @param {string} folder
 * @param {string} what
 */
export function install(folder, what) {
  const stamp = join(folder, "node_modules/.quarn-installed");
  const named = readFileSync(join(folder, "package-lock.json"));
  const wanted = createHash("sha256").update(named).digest("hex");
  const current = () => existsSync(stamp) && readFileSync(stamp, "utf8") === wanted;
  if (current()) return;
  const lock = join(folder, ".install-lock");
  for (let isTold = false; !taken(lock); ) {
    // One that was stopped has left it behind.
    if (!isHeld(lock)) {
      rmSync(lock, { recursive: true, force: true });
      continue;
    }
    if (!isTold) console.error(`Another start is installing ${what}…`);
    isTold = true;
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 500);
  }
  let status = 0;
  try {
    if (current()) return;
    console.error(`Installing ${what} (once)…`);
    const npm = process.platform === "win32" ? "npm.cmd" : "npm";
    const done = spawnSync(npm, ["ci", "--no-audit", "--no-fund", "--loglevel=error"], {
      cwd: folder,
      stdio: ["ignore", 2, 2],
      shell: process.platform === "win32",
      env: { ...process.env, ELECTRON_SKIP_BINARY_DOWNLOAD: "1" },
    });
    status = done.status ?? 1;
    if (status === 0) writeFileSync(stamp, wanted);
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
export function runs(id) {
  try {
    return id > 0 && process.kill(id, 0);
  } catch (error) {
    return Object(error).code !== "ESRCH";
  }
}
