import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Session, WebContents } from "electron";
import { beforeEach, expect, test, vi } from "vitest";
import { surroundings } from "../surroundings";
import { savedSignIn, saveSignIn } from "./kept-login";
import { fill } from "./login-form";
import { nextSignIn, watchSignIns } from "./login-watch";

const desktop = vi.hoisted(() => ({ folder: "", store: "gnome_libsecret", key: "1" }));
vi.mock("electron", () => ({
  app: { getPath: () => desktop.folder },
  safeStorage: {
    isEncryptionAvailable: () => desktop.store !== "",
    getSelectedStorageBackend: () => desktop.store,
    encryptString: (text: string) => Buffer.from(desktop.key + [...text].reverse().join("")),
    decryptString(sealed: Buffer) {
      const [key, ...text] = sealed.toString();
      if (key !== desktop.key) throw new Error("It does not open.");
      return text.reverse().join("");
    },
  },
}));

const EMAIL = "ida@example.com";

beforeEach(() => {
  Object.assign(desktop, { folder: mkdtempSync(join(tmpdir(), "quarn-onshape-")) });
  Object.assign(desktop, { store: "gnome_libsecret", key: "1" });
  vi.spyOn(surroundings, "platform", "get").mockReturnValue("linux");
  return () => rmSync(desktop.folder, { recursive: true });
});

test("a password is only ever kept sealed", async () => {
  await saveSignIn(EMAIL, "secret");
  expect(await savedSignIn()).toEqual({ email: EMAIL, password: "secret", unsealable: false });
  desktop.key = "2";
  expect(await savedSignIn()).toEqual({ email: EMAIL, password: "", unsealable: true });
  for (const store of ["basic_text", ""]) {
    desktop.store = store;
    await saveSignIn(EMAIL, "secret");
    expect(JSON.parse(readFileSync(join(desktop.folder, "onshape-signin.json"), "utf8"))).toEqual({
      email: EMAIL,
    });
  }
});

type Listener = (details: object, go?: (response: object) => void) => void;

/** Has a page sign in, and gives how that came out and what is kept afterwards. */
async function signIn(body: object, status: number, wanted?: string) {
  const heard: Record<string, Listener> = {};
  const listen = (name: string) => (_calls: object, listener: Listener) => {
    heard[name] = listener;
  };
  watchSignIns({
    webRequest: {
      onBeforeRequest: listen("sent"),
      onCompleted: listen("completed"),
      onErrorOccurred: listen("failed"),
    },
  } as unknown as Session);
  const call = { id: 1, method: "POST", url: "https://cad.onshape.com/api/v10/users/session" };
  const outcome = nextSignIn(1000);
  const go = vi.fn();
  const bytes = Buffer.from(JSON.stringify(body));
  heard.sent?.({ ...call, uploadData: [{ type: "rawData", bytes }] }, go);
  expect(go).toHaveBeenCalledWith({});
  const responseHeaders = wanted ? { "www-authenticate": [wanted] } : {};
  heard.completed?.({ ...call, url: `${call.url}info`, statusCode: 200 });
  if (status) heard.completed?.({ ...call, statusCode: status, responseHeaders });
  else heard.failed?.(call);
  return [await outcome, (await savedSignIn())?.password];
}

test("what Onshape took is kept, and forgotten when it no longer takes it", async () => {
  const typed = { email: EMAIL, password: "new" };
  const cases: [body: object, status: number, wanted: string, outcome: string, kept: string][] = [
    [typed, 401, "otp app", "code", "old"],
    [typed, 401, "ReCaptcha", "captcha", "old"],
    [{ ...typed, totp: "123456" }, 401, "", "code", "old"],
    [typed, 500, "", "failed", "old"],
    [typed, 0, "", "failed", "old"],
    [{ ...typed, email: "tomas@example.com" }, 401, "", "refused", "old"],
    [typed, 401, "", "refused", ""],
    [{ ...typed, totp: "123456" }, 200, "", "signed-in", "new"],
  ];
  for (const [body, status, wanted, outcome, kept] of cases) {
    await saveSignIn(EMAIL, "old");
    expect(await signIn(body, status, wanted)).toEqual([outcome, kept]);
  }
});

test("the password goes into no page but Onshape's own", async () => {
  vi.useFakeTimers();
  const run = vi.fn(async () => true);
  for (const url of [
    "http://cad.onshape.com/signin",
    "https://onshape.com.example.com/signin",
    "https://notonshape.com/signin",
    "",
  ]) {
    const page = { getURL: () => url, executeJavaScript: run } as unknown as WebContents;
    const filled = fill(page, "secret");
    await vi.advanceTimersByTimeAsync(20_000);
    expect(await filled).toBe(false);
  }
  expect(run).not.toHaveBeenCalled();
  vi.useRealTimers();
});
