import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { expect, test, vi } from "vitest";

test("npm start tells a driving program one line, and ends with npm", async () => {
  const data = mkdtempSync(join(tmpdir(), "quarn-"));
  const npm = spawn("npm", ["start", "--", "--drive", "--data", data], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  const said = text(npm.stdout);
  const line = await new Promise<string>((done) =>
    npm.stdout.once("data", (part) => done(String(part))),
  );
  const { desktop } = JSON.parse(line);
  const answers = () =>
    fetch(desktop).then(
      () => true,
      () => false,
    );
  expect(await answers()).toBe(true);
  npm.kill("SIGKILL");
  // Every program that it started holds its standard output or is asked here.
  expect(await said).toBe(line);
  await vi.waitFor(async () => expect(await answers()).toBe(false));
  rmSync(data, { recursive: true, force: true, maxRetries: 5 });
});
