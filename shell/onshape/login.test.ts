/*
 * Drives the login module through lost logins, unclear answers and a sign-out in the middle of a
 * check, on fake time that starts at 0 and with mocks that keep files in memory. A test sets what
 * Onshape answers in `onshape` and what a renewed sign-in brings in `again`, then calls `start`,
 * which loads a fresh copy of the module. Both kinds of calls note their moment in seconds, in
 * `checks` and `tries`, so that whole schedules can be compared.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { OnshapeLogin } from "../../bridge/records";
import type { OnshapeAnswer } from "./requests";

const password = vi.hoisted(() => ({ kept: true }));
const files: Record<string, unknown> = {};
const log: string[] = [];
vi.mock("electron", () => ({}));
vi.mock("../installation", () => ({ userFile: (name: string) => name }));
vi.mock("../files", () => ({
  PRIVATE: 0o600,
  readJson: (name: string) => files[name],
  replaceFile: async (name: string, text: string) => {
    files[name] = JSON.parse(text);
  },
  // The job handed over is not run: it would call the real `rm` on a relative path. The entry is
  // dropped here instead.
  inTurn: async () => {
    delete files["onshape.json"];
  },
}));
vi.mock("./login-again", () => ({ logLogin: (sentence: string) => log.push(sentence) }));
vi.mock("./session", () => ({ onshapeSession: () => ({ clearStorageData: async () => {} }) }));
vi.mock("./kept-login", () => ({
  isKept: async () => password.kept,
  onKeptChange: () => {},
  forgetSignIn: async () => {
    password.kept = false;
  },
}));

const answer = (status: number, info = {}): OnshapeAnswer => ({
  status,
  contentType: "application/json",
  headers: {},
  body: Buffer.from(JSON.stringify(info)),
  url: "https://cad.onshape.com/api/users/sessioninfo",
});
const NOBODY = answer(204);
const IDA = answer(200, { isGuest: false, firstName: "Ida", lastName: "Holm", email: "i@x" });

let onshape: () => OnshapeAnswer | Promise<OnshapeAnswer>;
let again: () => string;
let checks: number[];
let tries: number[];

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  // The login module keeps its state in module variables, so without this the import in `start`
  // would bring back the login of the test before.
  vi.resetModules();
  for (const name of Object.keys(files)) delete files[name];
  password.kept = true;
  [log.length, checks, tries] = [0, [], []];
  return () => vi.useRealTimers();
});

const seconds = () => Date.now() / 1000;

async function start() {
  const module = await import("./login");
  await module.startLogin(
    async () => {
      checks.push(seconds());
      return onshape();
    },
    async () => {
      tries.push(seconds());
      return again() as "failed";
    },
  );
  // `startLogin` does not wait for its first check. Advancing by nothing lets that check run on to
  // its end or to its first timer.
  await vi.advanceTimersByTimeAsync(0);
  return module;
}

const ended: OnshapeLogin = { state: "signed-out", name: "Ida", ended: true, kept: true };

test.each([
  ["fails", "failed", [0, 30, 90]],
  // The check after each says that nobody is signed in.
  ["only seems to succeed", "signed-in", [0, 30, 90]],
])("signing in again that %s is given up after three times", async (_how, outcome, times) => {
  files["onshape.json"] = { name: "Ida" };
  onshape = () => NOBODY;
  again = () => outcome;
  const { login, checkLogin } = await start();
  expect(login()).toEqual({ state: "checking", name: "Ida", ended: false, kept: true });
  // An hour is far more than the 90 seconds of tries, so a timer planned after giving up would
  // show as a fourth try.
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(tries).toEqual(times);
  expect(login()).toEqual(ended);
  expect(log.filter((line) => line.startsWith("attempt"))).toEqual([
    "attempt 1 of 3 failed: trying again in 30 s",
    "attempt 2 of 3 failed: trying again in 60 s",
  ]);
  expect(log.at(-1)).toBe("the login stays ended: signing in again failed every time");

  // A check that sees Ida lifts the giving up, so the next lost login is mended again: that is the
  // fourth try below.
  onshape = () => IDA;
  expect(await checkLogin()).toMatchObject({ state: "signed-in", name: "Ida Holm", ended: false });
  onshape = () => NOBODY;
  again = () => {
    onshape = () => IDA;
    return "signed-in";
  };
  expect(await checkLogin()).toMatchObject({ state: "signed-in" });
  expect(tries).toHaveLength(4);
});

test("a wanted code ends the tries at once", async () => {
  files["onshape.json"] = { name: "Ida" };
  onshape = () => NOBODY;
  again = () => "code";
  const { login } = await start();
  expect([login(), tries]).toEqual([ended, [0]]);
  expect(log.at(-1)).toBe("the login stays ended: code");
});

test("without a clear answer it is asked again, less and less often", async () => {
  onshape = () => answer(500);
  const { login } = await start();
  await vi.advanceTimersByTimeAsync(2_200_000);
  // The waits double from 30 s: 30, 60, 120, 240 and 480. The next would be 960 and is cut to 600,
  // hence 930, 1530, 2130.
  expect(checks).toEqual([0, 30, 90, 210, 450, 930, 1530, 2130]);
  expect(login().state).toBe("checking");
});

test("a check under way while the person signs out remembers nothing", async () => {
  let reply = (_answer: OnshapeAnswer) => {};
  onshape = () =>
    new Promise((resolve) => {
      reply = resolve;
    });
  const { login, checkLogin, signOut } = await start();
  const later = [checkLogin(), checkLogin()];
  expect(later[0]).toBe(later[1]);
  await signOut();
  onshape = () => NOBODY;
  // The answer names Ida, but the sign-out has replaced the login that this check began with, so
  // no name may reach the file.
  reply(IDA);
  await Promise.all(later);
  expect(login()).toEqual({ state: "signed-out", name: "", ended: false, kept: false });
  // Onshape is asked twice in all: once from the start, and once for the two later calls together.
  // Nothing is tried again, since no name is left to mend.
  expect([files, checks, tries]).toEqual([{}, [0, 0], []]);
});
