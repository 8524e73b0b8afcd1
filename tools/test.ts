import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { electron } from "./electron";
import { removeFolder } from "./remove-folder";
import { provideFor } from "./system-packages";
import { build } from "./targets";

const RESULTS = "build/tests.json";

const running = new Set<ChildProcess>();
let stopped = false;

function run(args: string[], stdio: "inherit" | "pipe"): ChildProcess {
  const child = spawn(process.execPath, args, { stdio: ["ignore", stdio, stdio] });
  running.add(child);
  child.on("close", () => running.delete(child));
  return child;
}

/** Runs a command, tells whether it found nothing wrong, and prints what it said only when it did. */
function check(name: string, ...args: string[]): Promise<boolean> {
  const started = Date.now();
  return new Promise((done) => {
    const child = run(args, "pipe");
    let said = "";
    for (const stream of [child.stdout, child.stderr]) {
      stream?.on("data", (chunk) => {
        said += chunk;
      });
    }
    child.on("close", (code) => {
      const seconds = ((Date.now() - started) / 1000).toFixed(1);
      console.log(`${code === 0 ? "✓" : "✗"} ${name} (${seconds} s)`);
      if (code !== 0) console.log(said);
      done(code === 0);
    });
  });
}

/** Runs all tests, printing those that fail, and tells how many did not. */
async function tests(): Promise<{ passed: number; failed: number }> {
  rmSync(RESULTS, { force: true });
  const args = ["run", "--reporter=minimal", "--reporter=json", `--outputFile.json=${RESULTS}`];
  const child = run(["node_modules/vitest/vitest.mjs", ...args], "inherit");
  const code = await new Promise((done) => child.on("close", done));
  const { numPassedTests: passed, numFailedTests: failed } = existsSync(RESULTS)
    ? JSON.parse(readFileSync(RESULTS, "utf8"))
    : { numPassedTests: 0, numFailedTests: 0 };
  // A file that fails before its first test counts no test of its own.
  return { passed, failed: code !== 0 && failed === 0 ? 1 : failed };
}

// What the tests and their browsers leave in the system's folder for temporary files goes with this one.
const folder = mkdtempSync(join(tmpdir(), "quarn-tests-"));
Object.assign(process.env, { TMPDIR: folder, TEMP: folder, TMP: folder });
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
  process.on(signal, () => {
    stopped = true;
    for (const child of running) child.kill("SIGTERM");
  });
}

const checks = [
  check(
    "types",
    "node_modules/svelte-check/bin/svelte-check",
    "--tsconfig=tsconfig.json",
    "--fail-on-warnings",
    "--output=human",
  ),
  check("lint and format", "node_modules/@biomejs/biome/bin/biome", "check", "--error-on-warnings"),
  check("protocol", "tools/run.mjs", "protocol", "check"),
];
let { passed, failed } = { passed: 0, failed: 1 };
try {
  provideFor(electron(), true);
  await build();
  if (!stopped) ({ passed, failed } = await tests());
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
}
for (const fine of await Promise.all(checks)) {
  if (fine) passed++;
  else failed++;
}
await removeFolder(folder);
// Programs that were stopped may make it anew as they end.
for (let again = 0; stopped && again < 12; again++) {
  await new Promise((done) => setTimeout(done, 250));
  await removeFolder(folder);
}
console.log(`${passed} passed, ${failed} failed`);
process.exit(failed ? 1 : 0);
