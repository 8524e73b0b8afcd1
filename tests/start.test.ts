/*
 * Runs npm start as a process of its own and judges it by its output, the files it leaves and how
 * it ends. The first test brings up the real application without a screen. The others put a shell
 * script where Electron is looked for, which shows how it would have been called and can stay
 * running for as long as a test needs. All of them run on Linux only.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { text } from "node:stream/consumers";
import { expect, onTestFinished, test, vi } from "vitest";
import { removeFolder } from "../tools/remove-folder";

test.runIf(process.platform === "linux")(
  "npm start brings a screen where there is none, and ends with npm",
  async () => {
    const data = mkdtempSync(join(tmpdir(), "quarn-"));
    const npm = spawn("npm", ["start", "--", "--data", data], {
      stdio: ["ignore", "pipe", "pipe"],
      env: { ...process.env, DISPLAY: "", WAYLAND_DISPLAY: "" },
    });
    // Collected from the start, and complete only when the last process that holds the pipe is
    // gone.
    const said = text(npm.stderr);
    // Its quarn runs, and so does all that comes before.
    await vi.waitFor(() => expect(existsSync(join(data, "host/app.token"))).toBe(true), 240_000);
    // This signal cannot be caught, so npm has no chance to tell the programs below it; they have
    // to notice by themselves.
    npm.kill("SIGKILL");
    // Every program that it started holds this.
    expect(await said).toContain("There is no screen");
    await removeFolder(data);
  },
);

function testFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "quarn-start-"));
  // Tied to the running test, so this may only be called from within one.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** All of this folder but its data, in which somebody may be at work. */
function withoutData(): string {
  const folder = testFolder();
  const link = (name: string) => symlinkSync(resolve(name), join(folder, name));
  for (const name of readdirSync(".")) if (name !== "data" && name !== "tools") link(name);
  // A real folder with links in it, because Node takes a linked script to lie where the link
  // leads, and run.mjs would then work on this folder instead of the new one.
  mkdirSync(join(folder, "tools"));
  for (const name of readdirSync("tools")) if (name !== "run.mjs") link(join("tools", name));
  // Where this one lies, everything is looked for.
  cpSync("tools/run.mjs", join(folder, "tools/run.mjs"));
  return folder;
}

/** Starts it on a program that is taken for Electron's. */
function startOn(script: string, args: string[], cwd = ".") {
  const folder = testFolder();
  writeFileSync(join(folder, "electron"), `#!/bin/sh\n${script}`, { mode: 0o755 });
  // Silent, so that npm's own lines do not mix with what the script prints.
  return spawn("npm", ["--silent", "start", "--", ...args], {
    cwd,
    stdio: ["ignore", "pipe", "inherit"],
    env: {
      ...process.env,
      ELECTRON_OVERRIDE_DIST_PATH: folder,
      ELECTRON_RUN_AS_NODE: "1",
      DISPLAY: ":9",
      WAYLAND_DISPLAY: "wayland-0",
    },
  });
}

const onLinux = test.runIf(process.platform === "linux");

onLinux("npm start runs the Electron that it is pointed to, and not as a bare Node", async () => {
  const says = 'echo "as node: $ELECTRON_RUN_AS_NODE; with: $*"';
  const npm = startOn(says, ["--data", join(testFolder(), "data"), "part.stl"]);
  // ELECTRON_RUN_AS_NODE was set to 1 and arrives empty, X11 is chosen although Wayland is offered
  // too, and --data has become --user-data-dir.
  expect(await text(npm.stdout)).toMatch(
    /^as node: ; with: --ozone-platform=x11 .*\. --user-data-dir=.*quarn-start-.*data part.stl\n$/,
  );
});

onLinux("a second fresh start leaves the first one its data", async () => {
  const place = withoutData();
  const fresh = (script: string) => startOn(script, ["--fresh"], place);
  const first = fresh("echo up; exec sleep 300");
  // The first output means that the start has come as far as Electron and its data folder is
  // there.
  await once(first.stdout, "data");
  const work = join(place, "data/fresh/work.txt");
  writeFileSync(work, "a bed");
  // The second start still opens, but must not clear the folder that the first one uses.
  expect(await text(fresh("echo up").stdout)).toBe("up\n");
  expect(readFileSync(work, "utf8")).toBe("a bed");
  first.kill("SIGTERM");
  await once(first, "exit");
  // Each try is one more fresh start; once the first is gone, one of them has to clear the folder.
  await vi.waitFor(async () => {
    await text(fresh("echo up").stdout);
    expect(existsSync(work)).toBe(false);
  }, 120_000);
});
