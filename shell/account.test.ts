/*
 * Drives signing in and out against a faked Electron, a stubbed `fetch` and a real config file in
 * a temporary folder. A test sets `answers` by the name of the called method, runs
 * `signInToAccount` or `signOutOfAccount`, then looks at `asked`, at `config()` and at the window
 * that `desk` caught. The hook before each test builds this state anew, so a test may change
 * `answers`, `desk` and `ahead` freely.
 */
import type { EventEmitter } from "node:events";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { signInToAccount, signOutOfAccount } from "./account";
import { type Config, config, loadConfig, openToken } from "./config";

/**
 * `vi.mock` is moved above the imports, so what its factory reads has to be hoisted as well.
 */
const desk = vi.hoisted(() => ({
  folder: "",
  keyring: "kwallet",
  window: undefined as unknown as EventEmitter & {
    destroy(): void;
    isDestroyed(): boolean;
    webContents: EventEmitter;
  },
}));
vi.mock("electron", async () => {
  const { EventEmitter } = await import("node:events");
  class BrowserWindow extends EventEmitter {
    private gone = false;
    webContents = Object.assign(new EventEmitter(), {
      session: { setPermissionRequestHandler() {}, setPermissionCheckHandler() {} },
      setWindowOpenHandler() {},
    });
    constructor() {
      super();
      // The sign-in makes its window itself; this is how a test gets hold of the latest one.
      desk.window = this;
    }
    /**
     * Loading never fails here, so the polling judges a failed call by its code alone.
     */
    loadURL = async () => {};
    isDestroyed = () => this.gone;
    destroy() {
      this.gone = true;
    }
  }
  return {
    BrowserWindow,
    app: { getPath: () => desk.folder, getVersion: () => "1.0.0", isPackaged: false },
    safeStorage: {
      isEncryptionAvailable: () => true,
      getSelectedStorageBackend: () => desk.keyring,
      encryptString: Buffer.from,
      decryptString: String,
    },
  };
});

const SERVER = "https://account.example";
const joined: Config = { hosting: false, server: "http://shop:7850", token: "theirs", device: "d" };

/** What the service answers to each call; a number is the status of a refusal, a list is for one after the other. */
let answers: Record<string, object | number>;
/**
 * The called methods in order, with the credential where one was sent, as in "RegisterClient
 * Bearer credential".
 */
let asked: string[];
/** How far this computer's clock is ahead of the service's. */
let ahead: number;

beforeEach(async () => {
  desk.folder = mkdtempSync(join(tmpdir(), "quarn-account-"));
  desk.keyring = "kwallet";
  // The file has to be there before `loadConfig` runs, or the tests would not start from `joined`.
  writeFileSync(join(desk.folder, "config.json"), JSON.stringify(joined));
  loadConfig();
  openToken();
  asked = [];
  ahead = 0;
  answers = {
    BeginCloudSignIn: {
      signinUrl: `${SERVER}/signin/1`,
      attemptId: "1",
      secret: "s",
      expiresAt: String(Date.now() + 600_000),
    },
    PollCloudSignIn: { ready: true, token: "credential" },
  };
  vi.stubGlobal("fetch", async (address: string, { headers }: { headers: Headers }) => {
    const method = address.split("/").at(-1) ?? "";
    asked.push([method, headers.get("Authorization")].filter(Boolean).join(" "));
    // A method without an entry, as RegisterClient mostly is, succeeds with an empty message.
    const given = answers[method] ?? {};
    // A list is used up call by call; an `undefined` in it becomes a network failure below.
    const answer = Array.isArray(given) ? given.shift() : given;
    if (!answer) throw new TypeError("fetch failed");
    const refused = typeof answer === "number";
    // The code decides what a poll does next: "internal" lets it go on, "unauthenticated" ends it.
    const code = answer === 401 ? "unauthenticated" : "internal";
    return new Response(JSON.stringify(refused ? { code, message: "refused" } : answer), {
      status: refused ? answer : 200,
      headers: {
        "Content-Type": "application/json",
        Date: new Date(Date.now() - ahead).toUTCString(),
      },
    });
  });
  return () => {
    vi.useRealTimers();
    rmSync(desk.folder, { recursive: true });
  };
});

test.each([
  "http://account.example",
  "https://account.example/path",
  "https://account.example/?query",
  "https://me@account.example",
  "nothing",
])("nothing is sent to %s", async (address) => {
  await expect(signInToAccount(address)).rejects.toThrow("Enter the HTTPS address");
  // `originOf` throws before the first call goes out.
  expect(asked).toEqual([]);
});

test("the account takes the place of the quarn, until its credential is given back", async () => {
  await signInToAccount(SERVER);
  const account = { account: true, hosting: false, server: SERVER, token: "credential" };
  expect(config()).toEqual({ ...account, device: "d" });
  expect(readFileSync(join(desk.folder, "config.json"), "utf8")).not.toContain('"credential"');
  // Registering is the last call of a sign-in that worked: a revocation would follow only if
  // `enter` failed.
  expect(asked.at(-1)).toBe("RegisterClient Bearer credential");
  expect(desk.window.isDestroyed()).toBe(true);

  // Any failure but 401 is thrown before the local profile is restored, so the account stays in
  // use and signing out can be tried again.
  answers.RevokeCloudCredential = 500;
  await expect(signOutOfAccount()).rejects.toThrow("refused");
  expect(config()).toMatchObject(account);
  // Given up elsewhere.
  answers.RevokeCloudCredential = 401;
  await signOutOfAccount();
  expect(config()).toEqual({ ...joined, account: false });
});

test("a sign-in that cannot be kept gives its credential back", async () => {
  desk.keyring = "basic_text";
  await expect(signInToAccount(SERVER)).rejects.toThrow("Secure credential storage is unavailable");
  // The keyring is still unfit, but `enter` registers before it saves, so this refusal comes
  // first. Both failures pass through the same `catch`, hence two revocations.
  answers.RegisterClient = 500;
  await expect(signInToAccount(SERVER)).rejects.toThrow("refused");
  expect(asked.filter((call) => call === "RevokeCloudCredential Bearer credential")).toHaveLength(
    2,
  );
  expect(config()).toEqual(joined);
});

test("the page is the service's own, and ends with its window or its time", async () => {
  const begun = answers.BeginCloudSignIn as object;
  answers.BeginCloudSignIn = { ...begun, signinUrl: "https://elsewhere.example/signin/1" };
  await expect(signInToAccount(SERVER)).rejects.toThrow("invalid sign-in address");
  // The Date header drops milliseconds, which can win back at most 999 of them. A full second in
  // the past is therefore still over, and no poll is made.
  answers.BeginCloudSignIn = { ...begun, expiresAt: String(Date.now() - 1000) };
  await expect(signInToAccount(SERVER)).rejects.toThrow("Sign-in was canceled or expired.");

  vi.useFakeTimers();
  answers.BeginCloudSignIn = begun;
  answers.PollCloudSignIn = {};
  // The expectation is attached before the window goes, so the rejection finds a handler when it
  // comes.
  const closed = expect(signInToAccount(SERVER)).rejects.toThrow("canceled or expired");
  await vi.waitFor(() => expect(asked.at(-1)).toBe("PollCloudSignIn"));
  // Emits what Electron would, and tells whether the page may go there, that is, whether nobody
  // prevented it.
  const goes = (event: string, url: string) => {
    const preventDefault = vi.fn();
    desk.window.webContents.emit(event, { url, preventDefault });
    return preventDefault.mock.calls.length === 0;
  };
  expect(goes("will-navigate", "https://bank.example/login")).toBe(true);
  expect(goes("will-navigate", "http://bank.example/login")).toBe(false);
  expect(goes("will-redirect", "file:///etc/passwd")).toBe(false);
  expect(desk.window.isDestroyed()).toBe(false);
  desk.window.destroy();
  // The loop looks at the window again only after its pause of 1000 ms.
  await vi.advanceTimersByTimeAsync(1000);
  await closed;
});

test("a wrong clock takes no time from whoever signs in", async () => {
  ahead = 15 * 60_000;
  // By this computer's clock the attempt ended 5 minutes ago (-15 + 10). Measured from the
  // service's Date header about 10 minutes are left.
  const expiresAt = String(Date.now() - ahead + 600_000);
  answers.BeginCloudSignIn = { ...(answers.BeginCloudSignIn as object), expiresAt };
  await signInToAccount(SERVER);
  expect(config()).toMatchObject({ account: true });
});

test("a poll that is lost on the way leaves the person to sign in", async () => {
  vi.useFakeTimers();
  // One poll comes per second: not ready, lost, refused with 500, not ready, ready. The fifth runs
  // after four pauses, at 4000 ms, within the 5000 below.
  answers.PollCloudSignIn = [{}, undefined, 500, {}, { ready: true, token: "credential" }];
  const signedIn = signInToAccount(SERVER);
  await vi.advanceTimersByTimeAsync(5000);
  await signedIn;
  expect(config()).toMatchObject({ account: true, token: "credential" });

  // A 401 is the service's own word, so the first poll ends the sign-in and no timer has to move.
  answers.PollCloudSignIn = 401;
  await expect(signInToAccount(SERVER)).rejects.toThrow("refused");
});
