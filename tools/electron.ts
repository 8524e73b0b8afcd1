import { spawnSync } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { registryElectron } from "./registry-electron";

const PACKAGE = "node_modules/electron";
/** Left where Electron's own site could not be reached: it is asked once for each installation. */
const UNREACHED = "node_modules/.quarn-no-electron";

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
  if (existsSync(UNREACHED)) return undefined;
  console.error("Fetching Electron's program (once)…");
  spawnSync(process.execPath, [join(PACKAGE, "install.js")], {
    stdio: "ignore",
    timeout: 10 * 60_000,
  });
  const file = ofPackage();
  if (!file) writeFileSync(UNREACHED, "");
  return file;
}

/** Electron's program, fetched at its first use. */
export function electron(): string {
  const program = USUAL[process.platform] ?? "electron";
  const { ELECTRON_OVERRIDE_DIST_PATH: elsewhere } = process.env;
  if (elsewhere) return resolve(elsewhere, program);
  const own = ofPackage() ?? fetched();
  if (own) return resolve(own);
  const folder = registryElectron();
  if (folder) return join(folder, program);
  throw new Error(
    "Electron's program cannot be fetched. Name the folder of one in ELECTRON_OVERRIDE_DIST_PATH.",
  );
}
