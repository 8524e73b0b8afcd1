import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Config } from "./config";

const desk = vi.hoisted(() => ({
  folder: "",
  keyring: "gnome_libsecret",
  touched(_event: string, _name: string | null) {},
}));

vi.mock("node:fs", async (real) => ({
  ...(await real<typeof import("node:fs")>()),
  watch(_folder: string, touched: typeof desk.touched) {
    desk.touched = touched;
    return { on() {} };
  },
}));

vi.mock("electron", () => ({
  app: { getPath: () => desk.folder },
  safeStorage: {
    isEncryptionAvailable: () => true,
    getSelectedStorageBackend: () => desk.keyring,
    encryptString: (text: string) => Buffer.from([...text].reverse().join("")),
    decryptString(sealed: Buffer) {
      if (sealed.length === 0) throw new Error("sealed by somebody else");
      return [...sealed.toString()].reverse().join("");
    },
  },
}));

const joined: Config = { hosting: false, server: "http://shop:7850", token: "t1", device: "desk" };
const account: Config = { ...joined, account: true, token: "credential" };
const file = (name = "config.json") => join(desk.folder, name);

/** The module as a new start of the application finds it. */
async function start(text?: string) {
  if (text !== undefined) writeFileSync(file(), text);
  vi.resetModules();
  const module = await import("./config");
  module.loadConfig();
  module.openToken();
  return module;
}

beforeEach(() => {
  desk.folder = mkdtempSync(join(tmpdir(), "quarn-config-"));
  desk.keyring = "gnome_libsecret";
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(desk.folder, { recursive: true });
});

test.each([
  ["{}", { hosting: true, server: "", token: "" }],
  ['{"server":"http://shop","token":"t"}', { hosting: false, server: "http://shop", token: "t" }],
  [
    '{"account":"true","hosting":"no","server":7,"token":["t"],"device":{}}',
    { hosting: true, server: "", token: "", device: "here" },
  ],
  ['{"account":true,"hosting":null,"device":"desk"}', { account: true, hosting: true }],
])("%s is read leniently", async (text, record) => {
  const { readConfig } = await start();
  expect(readConfig(text, "here")).toMatchObject(record);
});

test("what is no JSON object gives no record", async () => {
  const { readConfig, config } = await start("[]");
  expect(["", "null", "[]", '"text"', "{"].map((text) => readConfig(text, ""))).toEqual(
    Array(5).fill(undefined),
  );
  expect(config()).toMatchObject({ hosting: false, server: "", token: "" });
});

test("a damaged settings file is kept aside, and the settings before it go on", async () => {
  const record = { ...joined, server: "http://shop", token: "0123456789abcdef".repeat(4) };
  await (await start()).saveConfig(record);
  const whole = readFileSync(file(), "latin1");
  const flipped = (at: number) =>
    whole.slice(0, at) +
    String.fromCharCode(whole.charCodeAt(at) ^ (1 << (at % 7))) +
    whole.slice(at + 1);
  const device = whole.indexOf("desk");
  const damaged = Array.from({ length: device / 3 }, (_, no) => flipped(3 * no));
  for (const text of [...damaged, whole.slice(0, 90), ""])
    expect((await start(text)).config(), text).toEqual(record);
  const aside = readdirSync(desk.folder).filter((name) => name.includes("damaged"));
  expect(aside.map((name) => readFileSync(file(name), "utf8"))).toContain("");
});

test("settings that were edited by hand for another quarn are no damaged ones", async () => {
  const record = { ...joined, server: "http://quarn-a.local", token: "a".repeat(64) };
  await (await start()).saveConfig(record);
  for (const edited of [
    { ...record, server: "http://quarn-b.local" },
    { ...record, server: "http://quarn-c.local", token: "c".repeat(64) },
  ])
    expect((await start(JSON.stringify(edited))).config()).toEqual(edited);
});

test("without settings that can be read, the quarn whose data lies here goes on", async () => {
  mkdirSync(file("host"));
  writeFileSync(file("host/records"), "");
  expect((await start('{"hosting":tru')).config().hosting).toBe(true);
  const { restoreLocalProfile } = await start('{"account":true}');
  writeFileSync(file("local-profile.json"), '{"hostinf":true}');
  expect((await restoreLocalProfile()).hosting).toBe(true);
});

test("a saved record is there at the next start, for its owner alone", async () => {
  const { saveConfig } = await start();
  await saveConfig(joined);
  expect(statSync(file()).mode & 0o777).toBe(0o600);
  expect((await start()).config()).toEqual(joined);
});

test("an account's token is in the file only sealed", async () => {
  const { saveConfig } = await start();
  await saveConfig(account);
  expect(readFileSync(file(), "utf8")).not.toContain("credential");
  expect((await start()).config()).toEqual(account);
  expect((await start('{"account":true,"token":"encrypted:"}')).config().token).toBe("");
});

test("without a keyring an account is not saved and the mode stays", async () => {
  const { saveConfig, config } = await start();
  await saveConfig(joined);
  desk.keyring = "basic_text";
  await expect(saveConfig(account)).rejects.toThrow(
    "Secure credential storage is unavailable. Sign-in was not saved.",
  );
  expect(config()).toBe(joined);
  expect((await start()).config()).toEqual(joined);
});

test("saves take effect in the order they were asked for, each seeing the one before", async () => {
  const { saveConfig, config } = await start();
  const first = saveConfig(joined);
  const second = saveConfig((now) => ({ ...now, token: `${now.token}+` }));
  await Promise.all([first, second]);
  expect(config().token).toBe("t1+");
});

test("the record from before an account comes back", async () => {
  const { saveConfig, saveLocalProfile, restoreLocalProfile } = await start();
  await saveConfig(joined);
  await saveLocalProfile();
  await saveConfig(account);
  await saveLocalProfile();
  expect(await restoreLocalProfile()).toEqual({ ...joined, account: false });

  rmSync(file("local-profile.json"));
  expect(await restoreLocalProfile()).toMatchObject({ hosting: false, server: "", token: "" });
});

test("outside edits are taken up once they settle, unless the quarn stays the same", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const { followConfig, saveConfig, config } = await start();
  await saveConfig(joined);
  const changed = vi.fn();
  followConfig(changed);

  writeFileSync(file(), JSON.stringify({ ...joined, device: "other" }));
  desk.touched("rename", "config.json");
  vi.advanceTimersByTime(400);

  writeFileSync(file(), JSON.stringify({ ...joined, token: "t2" }));
  desk.touched("rename", "config.json");
  vi.advanceTimersByTime(399);
  desk.touched("change", null);
  desk.touched("change", "onboarding.json");
  vi.advanceTimersByTime(399);
  expect(vi.getTimerCount()).toBe(1);
  vi.advanceTimersByTime(1);
  await vi.waitFor(() => expect(changed).toHaveBeenCalled());
  expect(changed.mock.calls).toEqual([[{ ...joined, token: "t2" }, joined]]);
  expect(config().token).toBe("t2");
});
