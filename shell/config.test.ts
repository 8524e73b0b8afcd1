import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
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
  await (await start()).saveConfig(joined);
  const cut = readFileSync(file(), "utf8").slice(0, -9);
  for (const text of [cut, ""]) expect((await start(text)).config(), text).toEqual(joined);
  const aside = readdirSync(desk.folder).filter((name) => name.includes("damaged"));
  expect(aside.map((name) => readFileSync(file(name), "utf8"))).toContain("");
  // Somebody has edited it.
  const edited = { ...joined, token: "t3" };
  expect((await start(JSON.stringify(edited))).config()).toEqual(edited);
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
