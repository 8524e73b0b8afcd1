import { spawn } from "node:child_process";
import { expect, test, vi } from "vitest";
import { run } from "./starting";

const node = (code: string) => spawn(process.execPath, ["-e", code]);

test("a program that dies at once is started in the next way, unless it was told to end", async () => {
  const said = vi.spyOn(console, "error").mockImplementation(() => {});
  const unused = vi.fn();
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
      isWanted = false;
      child.kill("SIGTERM");
    },
  );
  expect(end).toMatchObject({ signal: "SIGTERM" });
  expect(unused).not.toHaveBeenCalled();
  said.mockRestore();
});
