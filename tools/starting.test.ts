/*
 * Tests with real short-lived processes how one way of starting gives way to the next, and with a
 * made-up stream how output is divided between the console and the log.
 */
import { spawn } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Readable } from "node:stream";
import { expect, test, vi } from "vitest";
import { run, sift } from "./starting";

const node = (code: string) => spawn(process.execPath, ["-e", code]);

test("a program that dies at once is started in the next way, unless it was told to end", async () => {
  const said = vi.spyOn(console, "error").mockImplementation(() => {});
  const unused = vi.fn();
  // The first way fails to spawn, the second ends by a signal and the third ends with 0, which
  // stops the search before the fourth. Each message is said as its own way begins, hence "second"
  // and "third".
  const ways = [
    { start: () => spawn("/no/such/program") },
    { start: () => node("process.abort()"), instead: "second" },
    { start: () => node(""), instead: "third" },
    { start: unused, instead: "fourth" },
  ];
  expect(
    await run(
      ways,
      () => true,
      () => {},
    ),
  ).toMatchObject({ code: 0 });
  expect(said.mock.calls).toEqual([["second"], ["third"]]);

  let isWanted = true;
  const end = await run(
    [{ start: () => node("setInterval(() => {}, 1000)") }, { start: unused }],
    () => isWanted,
    (child) => {
      // Cleared before the kill: the program dies well within the time that counts as a failed
      // start, and only this keeps the next way from being tried.
      isWanted = false;
      child.kill("SIGTERM");
    },
  );
  expect(end).toMatchObject({ signal: "SIGTERM" });
  expect(unused).not.toHaveBeenCalled();
  said.mockRestore();
});

test("a person is shown what the application says, and not what Chromium does", async () => {
  const folder = mkdtempSync(join(tmpdir(), "quarn-said-"));
  const said = vi.spyOn(console, "error").mockImplementation(() => {});
  const noise =
    "[18278:0101/213300.388483:ERROR:bus.cc(407)] Failed to connect to the bus\n[7:7:0101/213300.4:FATAL:zygote.cc(9)] No sandbox\n#0 0x55d0\n";
  try {
    sift(Readable.from([noise, "quarn cannot start\n"]), join(folder, "log"));
    // Lines arrive later and in order, so once the last one is shown the log already holds the
    // three before it.
    await vi.waitFor(() => expect(said.mock.calls).toEqual([["quarn cannot start"]]));
    expect(readFileSync(join(folder, "log"), "utf8")).toBe(noise);
  } finally {
    rmSync(folder, { recursive: true });
  }
});
