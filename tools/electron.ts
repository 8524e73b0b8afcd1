import { spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { lacksX11, ON_X11 } from "../shell/x11";

const FOLDER = "node_modules/electron";

const USUAL: Partial<Record<NodeJS.Platform, string>> = {
  darwin: "Electron.app/Contents/MacOS/Electron",
  win32: "electron.exe",
};

/** Electron's program, where somebody says it is or as it was fetched. */
function found(): string | undefined {
  const { ELECTRON_OVERRIDE_DIST_PATH: elsewhere } = process.env;
  const named = join(FOLDER, "path.txt");
  const name = existsSync(named)
    ? readFileSync(named, "utf8").trim()
    : elsewhere && (USUAL[process.platform] ?? "electron");
  const file = name && join(elsewhere || join(FOLDER, "dist"), name);
  return file && existsSync(file) ? file : undefined;
}

/** Electron's program, fetched at its first use; none where it cannot be had. */
export function electron(): string | undefined {
  if (process.env.QUARN_DESKTOP === "chromium") return undefined;
  if (found()) return found();
  console.error("Fetching Electron's program (once)…");
  spawnSync(process.execPath, [join(FOLDER, "install.js")], {
    stdio: ["ignore", "ignore", "ignore"],
    timeout: 10 * 60_000,
  });
  return found();
}

/** What it is started with on this system. */
export const switches = (args: string[]) => (lacksX11(args) ? [ON_X11] : []);
