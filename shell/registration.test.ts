import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { quoted, register } from "./registration";
import { surroundings } from "./surroundings";

const desk = vi.hoisted(() => ({ folder: "" }));

vi.mock("electron", () => ({
  app: { getPath: () => desk.folder, setAsDefaultProtocolClient: () => true },
}));

beforeEach(() => {
  desk.folder = mkdtempSync(join(tmpdir(), "quarn-login-"));
  Object.assign(surroundings, { platform: "linux", packaged: true });
});
afterEach(() => {
  Object.assign(surroundings, { platform: process.platform, packaged: undefined });
  rmSync(desk.folder, { recursive: true });
});

test("on Linux an entry starts quarn at login, unless the person switched it off", async () => {
  await register();
  const entry = join(desk.folder, "autostart", "quarn.desktop");
  expect(readFileSync(entry, "utf8")).toContain(`Exec="${process.execPath}" --at-login\n`);
  writeFileSync(entry, `${readFileSync(entry, "utf8")}Hidden=true\n`);
  await register();
  expect(readFileSync(entry, "utf8")).toContain("Hidden=true");
});

test("a path is no command of its own", () => {
  expect(quoted("/opt/my apps/$(quarn) 100%")).toBe(String.raw`"/opt/my apps/\\$(quarn) 100%%"`);
});
