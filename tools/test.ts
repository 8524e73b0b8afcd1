import { spawn } from "node:child_process";
import { existsSync, readFileSync, rmSync } from "node:fs";
import { browser } from "./browser";
import { build } from "./targets";

const RESULTS = "build/tests.json";

interface Outcome {
  passed: boolean;
  seconds: number;
}

/** Runs a command and prints what it said, whole, only when it failed. */
function check(name: string, command: string, args: string[]): Promise<Outcome> {
  const started = Date.now();
  return new Promise((done) => {
    const child = spawn(process.execPath, [command, ...args], {
      stdio: ["ignore", "pipe", "pipe"],
    });
    let said = "";
    for (const stream of [child.stdout, child.stderr]) {
      stream.on("data", (chunk) => {
        said += chunk;
      });
    }
    child.on("exit", (code) => {
      const seconds = (Date.now() - started) / 1000;
      console.log(`${code === 0 ? "✓" : "✗"} ${name} (${seconds.toFixed(1)} s)`);
      if (code !== 0) console.log(said);
      done({ passed: code === 0, seconds });
    });
  });
}

function vitest(): Promise<number | null> {
  const args = ["run", "--reporter=default", "--reporter=json", `--outputFile.json=${RESULTS}`];
  return new Promise((done) => {
    const child = spawn(process.execPath, ["node_modules/vitest/vitest.mjs", ...args], {
      stdio: ["ignore", "inherit", "inherit"],
    });
    child.on("exit", done);
  });
}

try {
  process.env.QUARN_BROWSER = browser();
  await build();
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  console.log("0 passed, 1 failed");
  process.exit(1);
}

rmSync(RESULTS, { force: true });
const checks = [
  check("types", "node_modules/svelte-check/bin/svelte-check", [
    "--tsconfig=tsconfig.json",
    "--fail-on-warnings",
    "--output=human",
  ]),
  check("lint and format", "node_modules/@biomejs/biome/bin/biome", [
    "check",
    "--error-on-warnings",
  ]),
  check("protocol", "tools/run.mjs", ["protocol", "check"]),
];
const ended = await vitest();
const outcomes = await Promise.all(checks);

const results = existsSync(RESULTS)
  ? (JSON.parse(readFileSync(RESULTS, "utf8")) as {
      numPassedTests: number;
      numFailedTests: number;
    })
  : { numPassedTests: 0, numFailedTests: 0 };
const wrong = outcomes.filter((one) => !one.passed).length;
// A file that fails before its first test counts no test of its own.
const broken = ended !== 0 && results.numFailedTests === 0 ? 1 : 0;
const passed = results.numPassedTests + outcomes.length - wrong;
const failed = results.numFailedTests + wrong + broken;
console.log(`${passed} passed, ${failed} failed`);
process.exit(failed ? 1 : 0);
