import { spawnSync } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { registryElectron, VERSION } from "./registry-electron";

const PACKAGE = "node_modules/electron";
/** Left where Electron's own site could not be reached: only `npm start` asks it again. */
const UNREACHED = "node_modules/.quarn-no-electron";
/**
 * Gives up a fetch to which no answer has begun after 15 seconds, and has one that fails say why: Node
 * waits for minutes, and keeps the reason behind words that are always the same.
 */
const PATCH = `
  const { fetch } = globalThis;
  const late = (_, fail) => setTimeout(fail, 15_000, Error("Its site does not answer")).unref();
  globalThis.fetch = (...asked) =>
    Promise.race([fetch(...asked), new Promise(late)]).catch((error) => {
      throw error.cause ?? error;
    });`;

const USUAL: Partial<Record<NodeJS.Platform, string>> = {
  darwin: "Electron.app/Contents/MacOS/Electron",
  win32: "electron.exe",
};

/** The program that the package has fetched. */
function ofPackage(): string | undefined {
  const named = join(PACKAGE, "path.txt");
  const file = existsSync(named) && join(PACKAGE, "dist", readFileSync(named, "utf8").trim());
  return file && existsSync(file) ? file : undefined;
}

function fetched(): string | undefined {
  console.error("Fetching Electron's program…");
  const patch = `data:text/javascript,${encodeURIComponent(PATCH)}`;
  const install = ["--no-warnings", "--import", patch, join(PACKAGE, "install.js")];
  const { stderr, error } = spawnSync(process.execPath, install, {
    encoding: "utf8",
    stdio: ["ignore", "ignore", "pipe"],
    timeout: 10 * 60_000,
  });
  const file = ofPackage();
  if (file) return file;
  console.error(`It could not be fetched. ${error ?? stderr.split("\n")[0]}`);
  writeFileSync(UNREACHED, "");
  return undefined;
}

/** Electron's program, fetched at its first use; where that failed, only with `again` once more. */
export function electron(again = false): string {
  const program = USUAL[process.platform] ?? "electron";
  const { ELECTRON_OVERRIDE_DIST_PATH: elsewhere } = process.env;
  if (elsewhere) return resolve(elsewhere, program);
  const isTried = again || !existsSync(UNREACHED);
  const own = ofPackage() ?? (isTried ? fetched() : undefined);
  if (own) return resolve(own);
  const folder = registryElectron();
  if (folder) {
    if (isTried) console.error(`quarn runs on Electron ${VERSION} instead.`);
    return join(folder, program);
  }
  throw new Error(
    "Electron's program cannot be fetched. Name the folder of one in ELECTRON_OVERRIDE_DIST_PATH.",
  );
}
