import { spawnSync } from "node:child_process";
import {
  chmodSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { expect, test } from "vitest";

test.skipIf(process.platform === "win32")(
  "a start installs at once after one that failed, and after one that was stopped",
  () => {
    const folder = mkdtempSync(join(tmpdir(), "quarn-run-"));
    try {
      mkdirSync(join(folder, "tools"));
      for (const file of ["tools/run.mjs", "tools/install.mjs"]) cpSync(file, join(folder, file));
      writeFileSync(join(folder, "package-lock.json"), "{}");
      // The 7 shows that npm was reached. A start that skipped the install would find no tool
      // named "start" here and end with 1.
      writeFileSync(join(folder, "npm"), "#!/bin/sh\nexit 7\n");
      chmodSync(join(folder, "npm"), 0o755);
      // A start that waits until the timeout has the status null, which fails the test.
      const start = () =>
        spawnSync(process.execPath, [join(folder, "tools/run.mjs"), "start"], {
          env: { ...process.env, PATH: `${folder}${delimiter}${process.env.PATH}` },
          timeout: 60_000,
        }).status;
      expect([start(), start()]).toEqual([7, 7]);

      // spawnSync returns after the program has ended, so this number belongs to no running
      // install.
      const stopped = spawnSync(process.execPath, ["--version"]).pid;
      const lock = join(folder, ".install-lock");
      writeFileSync(lock, String(stopped));
      const before = Date.now() / 1000 - 5;
      utimesSync(lock, before, before);
      expect(start()).toBe(7);
    } finally {
      rmSync(folder, { recursive: true });
    }
  },
);
