import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { findChromium } from "../standins/desktop/find-chromium";

/**
 * The Chromium that the windows run in, installed first where the system's packages allow it. Where
 * nobody looks, `chromium-headless-shell` does the same with less: it has nothing around the pages.
 */
export function browser(wanted = "chromium"): string {
  const there = findChromium(wanted);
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
    // Not every system like Debian has the lesser one.
    for (const name of new Set([wanted, "chromium"])) {
      apt("install", "-y", "--no-install-recommends", name, "fonts-inter");
      const installed = findChromium(wanted);
      if (installed) return installed;
    }
  }
  throw new Error(
    existsSync("/etc/debian_version")
      ? "quarn needs Chromium here. Install it with: sudo apt-get install chromium"
      : "quarn needs Chromium or Chrome. Install one, or name its program in QUARN_BROWSER.",
  );
}
