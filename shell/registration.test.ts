/*
 * Checks how a packaged build registers itself on Linux: the autostart entry it writes, the error
 * when links are refused, and the quoting of paths. Electron is replaced by a record that each
 * test can alter, and the entry lands in a temporary folder made anew for each test.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { quoted, register } from "./registration";
import { surroundings } from "./surroundings";

const desk = vi.hoisted(() => ({ folder: "", takesLinks: true }));

vi.mock("electron", () => ({
  app: { getPath: () => desk.folder, setAsDefaultProtocolClient: () => desk.takesLinks },
}));

beforeEach(() => {
  desk.folder = mkdtempSync(join(tmpdir(), "quarn-login-"));
  desk.takesLinks = true;
  Object.assign(surroundings, { platform: "linux", packaged: true });
});
afterEach(() => {
  // The surroundings are one shared object, so the changes made for a test must be undone.
  Object.assign(surroundings, { platform: process.platform, packaged: undefined });
  rmSync(desk.folder, { recursive: true });
});

test("on Linux an entry starts quarn at login, unless the person switched it off", async () => {
  await register();
  const entry = join(desk.folder, "autostart", "quarn.desktop");
  const exec = `Exec="${process.execPath}" --ozone-platform=x11 --at-login\n`;
  expect(readFileSync(entry, "utf8")).toContain(exec);
  // As an earlier version of an image wrote it, which had another name.
  writeFileSync(entry, "[Desktop Entry]\nExec=quarn-0.0.1 --at-login\nHidden=true\n");
  // Only the Exec line is exchanged; Hidden=true, the person's choice, has to survive.
  await register();
  expect(readFileSync(entry, "utf8")).toBe(`[Desktop Entry]\n${exec}Hidden=true\n`);
});

test("links that do not come are told of", async () => {
  desk.takesLinks = false;
  await expect(register()).rejects.toThrow("quarn:// links");
});

test("a path is no command of its own", () => {
  // The dollar sign first gets one backslash, which the entry's own escaping then doubles; the
  // percent sign is doubled last.
  expect(quoted("/opt/my apps/$(quarn) 100%")).toBe(String.raw`"/opt/my apps/\\$(quarn) 100%%"`);
});
