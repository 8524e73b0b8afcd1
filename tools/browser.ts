import { spawnSync } from "node:child_process";
import { accessSync, constants, existsSync } from "node:fs";
import { delimiter, join } from "node:path";

const NAMES = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "chrome"];
const ELSEWHERE = [
  "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
  "/Applications/Chromium.app/Contents/MacOS/Chromium",
  `${process.env.PROGRAMFILES}\\Google\\Chrome\\Application\\chrome.exe`,
];

function runs(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

function find(): string | undefined {
  const given = process.env.QUARN_BROWSER;
  if (given) return runs(given) ? given : undefined;
  const folders = (process.env.PATH ?? "").split(delimiter);
  return [
    ...folders.flatMap((folder) => NAMES.map((name) => join(folder, name))),
    ...ELSEWHERE,
  ].find(runs);
}

/** The Chromium that the windows run in, installed first where the system's packages allow it. */
export function browser(): string {
  const there = find();
  if (there) return there;
  if (process.env.QUARN_BROWSER) {
    throw new Error(`QUARN_BROWSER names no program: ${process.env.QUARN_BROWSER}`);
  }
  if (existsSync("/etc/debian_version") && process.getuid?.() === 0) {
    console.error("Installing Chromium from the system's packages (once)…");
    const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
    const apt = (...args: string[]) =>
      spawnSync("apt-get", ["-qq", ...args], { stdio: ["ignore", "ignore", 2], env });
    apt("update");
    apt("install", "-y", "--no-install-recommends", "chromium", "fonts-inter");
    const installed = find();
    if (installed) return installed;
  }
  throw new Error(
    existsSync("/etc/debian_version")
      ? "quarn needs Chromium here. Install it with: sudo apt-get install chromium"
      : "quarn needs Chromium or Chrome. Install one, or name its program in QUARN_BROWSER.",
  );
}
