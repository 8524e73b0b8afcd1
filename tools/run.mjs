#!/usr/bin/env node
// Runs tools/NAME.ts from a bare checkout: installs what the lock file names, then bundles and starts the tool.
import { spawnSync } from "node:child_process";
import { existsSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { install, runs } from "./install.mjs";

const root = dirname(dirname(fileURLToPath(import.meta.url)));
process.chdir(root);

const [major = 0, minor = 0] = process.versions.node.split(".").map(Number);
if (major < 20 || (major === 20 && minor < 19)) {
  console.error(`quarn needs Node 20.19 or newer; this is ${process.versions.node}.`);
  process.exit(1);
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

install(".", "what quarn is built with");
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
