import { execFile } from "node:child_process";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { afterAll, expect, test } from "vitest";
import { openApplication } from "./application";

/** What comes before the fuses in Electron's program, each of which is a "0" or a "1". */
const WIRE = "dL7pKGdnNz796PbbjQWNKmHXBZaB9tsX";

const folder = mkdtempSync(join(tmpdir(), "quarn-package-"));
const inBuild = (...names: string[]) => join(folder, "out/linux-unpacked", ...names);

afterAll(() => rmSync(folder, { recursive: true }));

test.runIf(process.platform === "linux")("what people install has all that it needs", async () => {
  const electron = join(folder, "electron");
  mkdirSync(electron);
  // As Electron comes, with its nine fuses.
  writeFileSync(join(electron, "electron"), `${WIRE}\x01\x09100110011`, { mode: 0o755 });
  await promisify(execFile)("npm", [
    ...["run", "package", "--", "--folder", "--electron", electron, "--out", join(folder, "out")],
    ...["--updates", "https://updates.example", "--account", "https://account.example"],
  ]);

  const app = await openApplication({
    options: ["--archive", inBuild("resources/app.asar")],
    env: { HOME: folder, XDG_DATA_HOME: "" },
  });
  try {
    await app.window.getByRole("article", { name: "Alder" }).waitFor();
    const found = await app.window.evaluate(async () => ({
      engine: (await window.quarn.engine()).byteLength > 0,
      account: await window.quarn.accountServer(),
    }));
    expect(found).toEqual({ engine: true, account: "https://account.example" });
    // Here the desktop answers for it.
    const load = createRequire(join(app.data, "app.asar/package.json"));
    expect(Object.keys(load("electron-updater"))).toContain("AppImageUpdater");
  } finally {
    await app.close();
  }

  const [, fuses] = readFileSync(inBuild("quarn-desktop"), "latin1").split(`${WIRE}\x01\x09`);
  // It may run as Node, for the server program that simulates, and take neither options nor a debugger.
  expect(fuses).toMatch(/^110001/);
  const feed = readFileSync(inBuild("resources/app-update.yml"), "utf8");
  expect(feed).toContain("url: https://updates.example\n");
  const licenses = readFileSync(inBuild("resources/licenses.txt"), "utf8");
  for (const name of ["three", "svelte", "@connectrpc/connect-node", "electron-updater"])
    expect(licenses).toMatch(new RegExp(`^${name} [\\d.]+: .+\\n\\n.*(Copyright|License)`, "m"));
  const entry = readFileSync(join(folder, "out/quarn.desktop"), "utf8");
  expect(entry).toMatch(/^Exec=.* --ozone-platform=x11 %U$/m);
  expect(entry).toMatch(/^MimeType=model\/stl;.*x-scheme-handler\/quarn;$/m);
});
