/*
 * Tries the host, the finder and the terminal command with small scripts put where the shell looks
 * for its server program. The mocked electron names one temporary folder for everything, so
 * programs, host data and logs all land there. The host is a single one for the whole module, so
 * each test that starts it also stops it.
 */
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { surroundings } from "../surroundings";
import { linkCommand } from "./binary";
import { findQuarns, parseFound } from "./find";
import { announcedIn, hostStarted, hostTrouble, startHost, stopHost } from "./host";

/**
 * Hoisted for the mock below, which reads the folder at each call; it is empty until beforeAll
 * fills it.
 */
const desk = vi.hoisted(() => ({ folder: "" }));

vi.mock("electron", () => ({
  app: { isPackaged: false, getAppPath: () => desk.folder, getPath: () => desk.folder },
}));

const file = (...names: string[]) => join(desk.folder, ...names);

/**
 * Writes the script as the server program. Called again while a host runs, it decides what the
 * next start runs.
 */
function program(script: string, by = "/bin/sh") {
  mkdirSync(file("resources", "bin"), { recursive: true });
  writeFileSync(file("resources", "bin", "quarn"), `#!${by}\n${script}`);
  chmodSync(file("resources", "bin", "quarn"), 0o755);
}

beforeAll(() => {
  desk.folder = mkdtempSync(join(tmpdir(), "quarn-program-"));
});
// The logs stay, so host.log goes on growing from one test to the next.
beforeEach(() => {
  for (const name of ["bin", "host", "resources"])
    rmSync(file(name), { recursive: true, force: true });
});
afterAll(() => rmSync(desk.folder, { recursive: true }));

test("the host announces itself with its token, and ends when its input does", async () => {
  // The arguments are host, -data, the data folder and -with-app, so "$3" is the folder. The
  // script ignores TERM, and cat ends only when its input closes; the file "ended" therefore shows
  // that closing the input was enough.
  program(`
    trap '' TERM
    mkdir -p "$3" && echo " secret " > "$3/app.token"
    echo "listening"
    echo '{"server":"http://127.0.0.1:7850","arguments":"'"$1 $2 $4"'"}'
    cat
    touch "$3/ended"`);
  let taken = () => {};
  // Stays pending until taken is called, to show that hostStarted waits for the callback to finish
  // and not just for the announced line.
  const announced = vi.fn(() => new Promise<void>((done) => (taken = done)));
  startHost(announced);
  const callable = vi.fn();
  void hostStarted().then(callable);
  await vi.waitFor(() => expect(announced).toHaveBeenCalled());
  expect(announced.mock.calls).toEqual([[{ server: "http://127.0.0.1:7850", token: "secret" }]]);
  expect(callable).not.toHaveBeenCalled();
  taken();
  await vi.waitFor(() => expect(callable).toHaveBeenCalled());
  void stopHost();
  await vi.waitFor(() => {
    expect(existsSync(file("host", "ended"))).toBe(true);
    const log = readFileSync(file("logs", "host.log"), "utf8");
    expect(log).toContain("listening\n");
    expect(log).toContain("host -data -with-app");
    expect(log).toContain("quarn host exited (0)\n");
  });
});

test("a program that says too much fills no disk", async () => {
  // 6000 lines of 1000 digits and a line break are 6,006,000 bytes, more than the log may hold
  // below, yet the last words must still be read.
  program('yes "$(printf %01000d 0)" | head -n 6000; echo the end; cat');
  startHost(vi.fn());
  const log = () => readFileSync(file("logs", "host.log"), "utf8");
  await vi.waitFor(() => expect(log()).toContain("the end"));
  expect(log().length).toBeLessThan(5_500_000);
  await stopHost();
});

test("calls wait for a host that ended by itself, and not for one that cannot start", async () => {
  // It serves until the file "end" appears, removes it and fails. Without the removal the next
  // start would end at once as well.
  program(`
    echo "secret" > "$3/app.token"
    echo '{"server":"http://127.0.0.1:7850"}'
    while [ ! -e "$3/end" ]; do sleep 0.05; done
    rm "$3/end"
    exit 1`);
  mkdirSync(file("host"));
  const announced = vi.fn();
  startHost(announced);
  await vi.waitFor(() => expect(announced).toHaveBeenCalledTimes(1));
  writeFileSync(file("host", "end"), "");
  await vi.waitFor(() => expect(hostTrouble()).toContain("ended by itself"));
  // This host had served, so its end began a new wait. That wait lasts until the second start has
  // announced itself, which also clears the trouble.
  await hostStarted();
  expect([announced.mock.calls.length, hostTrouble()]).toEqual([2, ""]);

  // The host that still runs ends once more, and its successor never serves. Its exit settles the
  // wait, and the trouble stays.
  program("exit 1");
  writeFileSync(file("host", "end"), "");
  await vi.waitFor(() => expect(hostTrouble()).toContain("ended by itself"));
  await hostStarted();
  expect(hostTrouble()).toContain("ended by itself");
  void stopHost();
});

test("a host that cannot run says why, until it is started anew", async () => {
  const folder = file("resources", "bin");
  // The program is gone, may not be executed, or fails by itself. In the last case only the final
  // line of its error output is told as the reason.
  const cases: [() => void, string][] = [
    [() => rmSync(folder, { recursive: true, force: true }), "missing"],
    [() => chmodSync(join(folder, "quarn"), 0o644), "EACCES"],
    [
      () => program("echo 'first words' >&2; echo 'The disk is full' >&2; exit 1"),
      "The disk is full",
    ],
  ];
  for (const [damage, why] of cases) {
    program("exit 0");
    damage();
    // A new start clears the trouble of the case before, since that host was already told to stop.
    startHost(vi.fn());
    await vi.waitFor(() => expect(hostTrouble()).toContain(why));
    void stopHost();
  }
});

test("a host that is started again while it ends has not ended by itself", async () => {
  // The trap takes 0.2 seconds to exit, so the second startHost comes while the first program is
  // still ending. That late exit must not be taken for trouble.
  program(`touch "$3/runs"; trap 'sleep 0.2; exit' TERM; while :; do sleep 0.05; done`);
  mkdirSync(file("host"));
  startHost(vi.fn());
  await vi.waitFor(() => expect(existsSync(file("host", "runs"))).toBe(true));
  // Removed so that its return proves a second program started.
  rmSync(file("host", "runs"));
  void stopHost();
  startHost(vi.fn());
  await vi.waitFor(() => expect(existsSync(file("host", "runs"))).toBe(true));
  expect(hostTrouble()).toBe("");
  await stopHost();
});

test("only an object that names its server announces a host", () => {
  // A server that is no text, or is empty, counts as no announcement.
  const lines = ["", "null", "7", "{}", '{"server":7}', '{"server":""}', '{"server":"http://a"}'];
  expect(lines.map(announcedIn)).toEqual(["", "", "", "", "", "", "http://a"]);
});

test("quarns are found once each, by name", async () => {
  // The second "a" loses to the first. The entry without a name goes by its address, which sorts
  // before "Shop". The ftp address, null and 7 are dropped.
  program(`echo '[{"address":"10.0.0.2","id":"a","name":"Shop"},{"address":"10.0.0.3","id":"a"},
    {"address":"10.0.0.1"},{"address":"ftp://x"},null,7]'`);
  expect(await findQuarns()).toEqual([
    { address: "http://10.0.0.1:7850", id: "", name: "http://10.0.0.1:7850", version: "" },
    { address: "http://10.0.0.2:7850", id: "a", name: "Shop", version: "" },
  ]);
  expect(parseFound('{"address":"10.0.0.2"}')).toEqual([]);
  program("exit 1");
  expect(await findQuarns()).toEqual([]);
});

test("a program written for Node needs none but the application's own", async () => {
  const { PATH } = process.env;
  // With an empty PATH, env could not find a node. The name "1" shows that the script ran through
  // the application's own executable with ELECTRON_RUN_AS_NODE set.
  process.env.PATH = "";
  const list = 'JSON.stringify([{ address: "10.0.0.1", name: process.env.ELECTRON_RUN_AS_NODE }])';
  program(`console.log(${list})`, "/usr/bin/env node");
  expect(await findQuarns()).toMatchObject([{ name: "1" }]);
  process.env.PATH = PATH;
});

test("the command links to this program, and replaces only another link", async () => {
  // linkCommand does nothing for a program that is not installed; the flag is put back at the end.
  surroundings.packaged = true;
  const own = file("resources", "bin", "quarn");
  const link = file("bin", "quarn");
  await linkCommand(file("bin"));
  expect(readlinkSync(link)).toBe(own);

  rmSync(link);
  // This link points at nothing. lstat looks at the link itself, so it is still found and
  // replaced.
  symlinkSync(file("gone"), link);
  await linkCommand(file("bin"));
  expect(readlinkSync(link)).toBe(own);

  rmSync(link);
  // A plain file may be the person's own and must stay.
  writeFileSync(link, "mine");
  await linkCommand(file("bin"));
  expect(lstatSync(link).isFile()).toBe(true);
  surroundings.packaged = undefined;
});
