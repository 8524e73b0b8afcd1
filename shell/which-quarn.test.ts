/*
 * These tests run the switching code and the settings code on a real config.json in a temporary
 * folder, while the host, the agent, the pages and the account are played by mocks. Each mock
 * writes a short text into one shared list, and the tests compare that list, in order, with what a
 * switch should set off. Reading the list also empties it, so an expectation covers just what came
 * since the last reading. The host's mock also keeps the callback it was started with, which lets
 * a test speak as the host at a moment of its choosing.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { Config } from "./config";
import type { Announcement } from "./server/host";

/**
 * Mock factories run before the ordinary code of the module, so what they share has to be hoisted
 * with them. Being one object outside the reloaded modules, it also outlives `vi.resetModules`,
 * and `beforeEach` has to set it back.
 */
const desk = vi.hoisted(() => ({
  folder: "",
  hosts: false,
  done: [] as string[],
  /** Work that is not saved has the person stay with the quarn in use. */
  stays: false,
  /** What the host's program is started with: it takes what that announces. */
  take: async (_announcement: unknown) => {},
}));
/**
 * Makes a mock that records its label and the text arguments it gets. Other arguments are dropped,
 * so a settings record or a callback never shows in the list.
 */
const note = vi.hoisted(
  () =>
    (what: string) =>
    (...args: unknown[]) =>
      void desk.done.push([what, ...args.filter((arg) => typeof arg === "string")].join(" ")),
);

// The folder is looked up at each call, because every test gets a new one.
vi.mock("electron", () => ({
  app: { getPath: () => desk.folder, getAppPath: () => process.cwd() },
  safeStorage: {
    isEncryptionAvailable: () => true,
    getSelectedStorageBackend: () => "kwallet",
    encryptString: Buffer.from,
  },
}));
vi.mock("./heartbeat", () => ({
  startClientHeartbeat: note("start heartbeat"),
  // Leaves no entry, so the lists below tell nothing of a heartbeat that stops.
  stopClientHeartbeat: () => {},
}));
vi.mock("./ask-before-quitting", () => ({
  async leaveQuarn() {
    if (desk.stays) throw new Error("This computer stays with its quarn.");
  },
}));
vi.mock("./account", () => ({
  signOutOfAccount: note("sign out"),
  // Stands for a finished sign-in by saving an account's record. The settings module is imported
  // at the call, as one imported earlier could be a copy from before `vi.resetModules`, whose
  // record the code under test does not read.
  async signInToAccount() {
    desk.done.push("sign in");
    const { saveConfig } = await import("./config");
    await saveConfig({
      account: true,
      hosting: false,
      server: "http://all",
      token: "c",
      device: "",
    });
  },
}));
// Starting and stopping are recorded just when they change something: a second `startHost` swaps
// the callback without an entry, and `stopHost` without a running host is silent.
vi.mock("./server/host", () => ({
  hostRuns: () => desk.hosts,
  startHost(take: typeof desk.take) {
    desk.take = take;
    if (!desk.hosts) desk.done.push("start host");
    desk.hosts = true;
  },
  stopHost() {
    if (desk.hosts) desk.done.push("stop host");
    desk.hosts = false;
  },
}));
vi.mock("./server/agent", () => ({
  restartAgent: note("restart agent"),
  stopAgent: note("stop agent"),
}));
vi.mock("./server/join", () => ({
  // An empty code is the way for a test to have a join refused; with any other code it succeeds at
  // the address given.
  joinQuarn: async (server: string, code: string) =>
    code ? { server, token: "theirs" } : { problem: "The code is six digits." },
}));
vi.mock("./page-windows", () => ({ broadcast: note("all pages:"), tell: note("tell") }));
vi.mock("./opening", () => ({
  forgetGiven: note("forget"),
  giveAgain: note("give again"),
  reloadWithGiven: note("reload with what was given"),
}));
vi.mock("./analytics", () => ({ track: () => {} }));

/**
 * What the mock of `broadcast` records for the arguments "navigate" and ":reload".
 */
const RELOAD = "all pages: navigate :reload";
const hosting: Config = { hosting: true, server: "http://here:1", token: "ours", device: "desk" };
const joined: Config = { ...hosting, hosting: false, server: "http://shop:7850", token: "theirs" };
/**
 * Equal to what `hosting` holds already, so this announcement leaves the record as it is.
 */
const announced: Announcement = { server: hosting.server, token: hosting.token };

/** A start of the application with this record, up to the services. */
async function start(record: Config) {
  writeFileSync(join(desk.folder, "config.json"), JSON.stringify(record));
  // The module keeps in variables what the pages were loaded with and whether the host is
  // starting. Loading it anew makes each call a fresh start of the application; both imports must
  // come after this, so that they share one settings module.
  vi.resetModules();
  const { config, loadConfig, openToken } = await import("./config");
  const mode = await import("./which-quarn");
  // The order is that of a real start: `startHostAhead` reads the record, and what the host
  // announces is held back until `startServices`.
  loadConfig();
  mode.startHostAhead();
  openToken();
  await mode.startServices();
  return { ...mode, config };
}

/** What happened since this was last asked. */
const happened = () => desk.done.splice(0);

beforeEach(() => {
  desk.folder = mkdtempSync(join(tmpdir(), "quarn-mode-"));
  desk.hosts = false;
  desk.stays = false;
  happened();
});
afterEach(() => rmSync(desk.folder, { recursive: true }));

// The token decides, not the address. Port 2 with the token "ours" is the same quarn somewhere
// else, so the pages stay; the token "another" at that same address reloads them.
test("the same quarn leaves the pages alone however often it starts, another one reloads them", async () => {
  const { hosted, config } = await start(hosting);
  const record = config();
  expect(happened()).toEqual(["start host"]);
  await hosted(announced);
  expect(happened()).toEqual(["restart agent", "forget"]);
  // Whoever compares records must not take this for a switch.
  expect(config()).toBe(record);
  await hosted({ server: "http://here:2", token: "ours" });
  expect(config()).toEqual({ ...hosting, server: "http://here:2" });
  expect(happened()).toEqual(["restart agent", "forget"]);
  await hosted({ server: "http://here:2", token: "another" });
  expect(happened()).toEqual(["restart agent", RELOAD]);
});

test("a host is found where it serves also when the settings cannot be written", async () => {
  const { hosted, config } = await start(hosting);
  const written = () => JSON.parse(readFileSync(join(desk.folder, "config.json"), "utf8")).server;
  // Just `setTimeout` is faked, so that the wait before another attempt at writing can be skipped
  // while the file system works in real time.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  vi.spyOn(console, "error").mockImplementation(() => {});
  // A folder in the place of the temporary file makes writing the settings fail until it is
  // removed.
  mkdirSync(join(desk.folder, "config.json.tmp"));
  happened();
  await hosted({ server: "http://here:2", token: "ours" });
  // The record in memory has moved on to port 2 while the file still names port 1.
  expect([config().server, written()]).toEqual(["http://here:2", "http://here:1"]);
  expect(happened()).toEqual(["restart agent", "forget"]);
  rmSync(join(desk.folder, "config.json.tmp"), { recursive: true, force: true });
  await vi.advanceTimersByTimeAsync(60_000);
  await vi.waitFor(() => expect(written()).toBe("http://here:2"));
});

test("what a host announces before the settings are in use waits for them", async () => {
  writeFileSync(join(desk.folder, "config.json"), JSON.stringify(hosting));
  vi.resetModules();
  const { config, loadConfig, openToken } = await import("./config");
  const { startHostAhead, startServices } = await import("./which-quarn");
  loadConfig();
  startHostAhead();
  // Not awaited here: the announcement waits for `startServices`, so awaiting it before that call
  // would never end.
  const taken = desk.take({ server: "http://here:2", token: "another" });
  openToken();
  expect([happened(), config()]).toEqual([["start host"], hosting]);
  await startServices();
  await taken;
  expect(config().server).toBe("http://here:2");
  // The first announcement after a start brought another token than the pages were loaded with, so
  // they are given their files again instead of the plain reload for all.
  expect(happened()).toEqual([
    "restart agent",
    "tell panel navigate :reload",
    "reload with what was given",
  ]);
});

test("pages loaded for another quarn start anew with what they were given", async () => {
  const { hosted, config } = await start(hosting);
  happened();
  await hosted({ server: "http://here:1", token: "new" });
  expect(config()).toEqual({ ...hosting, token: "new" });
  expect(happened()).toEqual([
    "restart agent",
    "tell panel navigate :reload",
    "reload with what was given",
  ]);
});

// Each way has to ask before it touches anything, so a refusal must leave both the list and the
// record as they were. Hosting starts from a joined computer, because one that hosts already is
// not asked.
test.each<[string, Config, (ways: Awaited<ReturnType<typeof start>>) => Promise<unknown>]>([
  ["joining", hosting, ({ join }) => join("http://shop:7850", "123456")],
  ["hosting", joined, ({ useThisComputer }) => useThisComputer()],
  ["signing in", hosting, ({ signIn }) => signIn()],
  ["signing out", { ...joined, account: true }, ({ signOut }) => signOut()],
])("%s changes nothing while work waits for the quarn in use", async (_what, record, change) => {
  const ways = await start(record);
  happened();
  desk.stays = true;
  await expect(change(ways)).rejects.toThrow("stays with its quarn");
  expect([happened(), ways.config()]).toEqual([[], record]);
});

test("joining ends the host, and its last word changes nothing", async () => {
  const { hosted, join, config } = await start(hosting);
  happened();
  // The refusal comes before the host is stopped, hence the empty list after it.
  expect(await join("http://shop:7850", "")).toBe("The code is six digits.");
  expect(happened()).toEqual([]);

  const joining = join("http://shop:7850", "123456");
  // The late announcement is to fall into the middle of the switch, when the host has been stopped
  // and the join has not returned.
  await vi.waitFor(() => expect(desk.hosts).toBe(false));
  await Promise.all([joining, hosted({ server: "http://here:2", token: "late" })]);
  expect(config()).toEqual({ ...joined, account: false });
  // The agent restarts once, for the switch. A second entry would mean that the late announcement
  // had been taken.
  expect(happened()).toEqual(["stop host", "restart agent", RELOAD]);
});

test("a join that cannot be saved leaves this computer hosting", async () => {
  const { join: joinQuarn, hosted, config } = await start(hosting);
  happened();
  mkdirSync(join(desk.folder, "config.json.tmp"));
  await expect(joinQuarn("http://shop:7850", "123456")).rejects.toThrow();
  expect(config()).toEqual(hosting);
  // The host was stopped before saving failed, so it is started again. No reload follows, which
  // leaves the pages to show the error.
  expect(happened()).toEqual(["stop host", "start host"]);
  await hosted(announced);
  expect(happened()).toEqual(["restart agent", "forget"]);
});

test("hosting after another quarn starts without its address and token", async () => {
  const { useThisComputer, hosted, config } = await start(joined);
  happened();
  await useThisComputer();
  expect(config()).toMatchObject({ hosting: true, server: "", token: "" });
  // The agent of the quarn before stops first; the host's own would start with the announcement,
  // which has not come yet.
  expect(happened()).toEqual(["stop agent", "start host"]);
  // Pressed once more, it takes nothing from a host that serves by then.
  await Promise.all([hosted(announced), useThisComputer()]);
  expect(config()).toMatchObject(hosting);
  expect(happened()).toContain(RELOAD);
});

test("a computer's first quarn finds the files that were opened before", async () => {
  const { useThisComputer, hosted } = await start({ ...joined, server: "", token: "" });
  await useThisComputer();
  happened();
  await hosted(announced);
  // The pages were loaded without any quarn, so what was opened then is given again before the
  // reload. At the next token they had one, and the plain reload is enough.
  expect(happened()).toEqual(["restart agent", "give again", RELOAD]);
  await hosted({ ...announced, token: "another" });
  expect(happened()).toEqual(["restart agent", RELOAD]);
});

test("an outside edit switches only what it changes", async () => {
  const { followed } = await start(hosting);
  happened();
  // Both records host, so nothing is started or stopped here; a new token is taken up when the
  // host announces it.
  await followed({ ...hosting, token: "new" }, hosting);
  expect(happened()).toEqual([]);
});

test("who hosts by an outside edit leaves the address and token of the quarn before", async () => {
  const { followed, config } = await start(joined);
  happened();
  await followed({ ...joined, hosting: true }, joined);
  expect(config()).toMatchObject({ hosting: true, server: "", token: "" });
  expect(happened()).toEqual(["stop agent", "start host"]);
});

test("all who sign in at once share the switch, which ends even without the command line", async () => {
  const { signIn } = await start(hosting);
  happened();
  // Makes the last step of the switch fail, the one for the command line, after all else has
  // started.
  mkdirSync(join(desk.folder, "client-api.json.tmp"));
  const both = await Promise.allSettled([signIn(), signIn()]);
  expect(both.map(({ status }) => status)).toEqual(["rejected", "rejected"]);
  // One "sign in" for two calls shows that they shared it. The reload stands at the end although
  // the step before it failed, because the switch reloads the pages in any case and passes the
  // error on afterwards.
  expect(happened()).toEqual(["sign in", "stop host", "restart agent", "start heartbeat", RELOAD]);
});
