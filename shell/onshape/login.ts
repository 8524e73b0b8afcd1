/*
 * Holds one record of the login, tells listeners when it changes, and tries to bring a lost login
 * back. `startLogin` has to come first, because it sets the `ways` that the checks use. A check
 * asks Onshape and hands the answer to `settle`, by way of `mend` when a remembered login is gone;
 * a timer calls `checkLogin` again after a failure or an unclear answer. Everything that belongs
 * to one login sits in `last`, and a check compares that object after its waits to learn whether
 * its result still counts.
 */
import { rm } from "node:fs/promises";
import type { OnshapeLogin } from "../../bridge/records";
import { inTurn, PRIVATE, readJson, replaceFile } from "../files";
import { userFile } from "../installation";
import { jsonText, textOf } from "../json";
import { Listeners } from "../listeners";
import { clock, type Timer } from "../surroundings";
import { readSessionInfo, type Session } from "./answers";
import { forgetSignIn, isKept, onKeptChange } from "./kept-login";
import { type AgainOutcome, logLogin } from "./login-again";
import type { AskOnshape } from "./requests";
import { onshapeSession } from "./session";
import { sharing } from "./sharing";

/** Who is signed in to Onshape on this computer. A login that Onshape has ended is mended here. */

const SESSION_INFO = "/api/users/sessioninfo";
const AGAIN_TRIES = 3;
const FIRST_RETRY_MS = 30_000;
const LAST_RETRY_MS = 10 * 60_000;

let record: OnshapeLogin = { state: "checking", name: "", ended: false, kept: false };
const listeners = new Listeners<[login: OnshapeLogin]>();

export const login = (): OnshapeLogin => record;
export const onLogin = (listener: (login: OnshapeLogin) => void) => listeners.add(listener);

/** How this computer asks Onshape, and signs in to it again. */
let ways: { ask: AskOnshape; signInAgain(stop: AbortSignal): Promise<AgainOutcome> };

/**
 * Makes a new object each time: an aborted controller cannot be used again, and `check` tells
 * logins apart by the identity of this object.
 */
const nobodys = () => ({
  /** Whose login it is; none since a sign-out. */
  name: undefined as string | undefined,
  /** Ends what was begun for it. */
  left: new AbortController(),
  retryMs: FIRST_RETRY_MS,
  planned: undefined as Timer | undefined,
  failures: 0,
  gaveUp: false,
  /** Signing in again succeeded, and no check has seen that it did. */
  unproven: false,
});

/** The login that this computer has, or had last. Replaced at every sign-out. */
let last = nobodys();
/**
 * Settles when the latest sign-out is through, and never rejects. Checks wait for it, so they do
 * not ask while the session is still being cleared.
 */
let leaving: Promise<unknown> = Promise.resolve();

const file = () => userFile("onshape.json");

export async function startLogin(
  ask: AskOnshape,
  signInAgain: typeof ways.signInAgain,
): Promise<void> {
  ways = { ask, signInAgain };
  const kept = readJson(file());
  if (kept) last.name = textOf(kept.name);
  record = { state: "checking", name: last.name ?? "", ended: false, kept: await isKept() };
  onKeptChange(async () => {
    const now = await isKept();
    // `record` is read after the wait, so a state published in the meantime is not overwritten
    // with an older one.
    publish({ ...record, kept: now });
  });
  logLogin(
    `started: ${kept ? "a login was remembered" : "no login remembered"}, a password ${record.kept ? "is" : "is not"} kept to sign in again with`,
  );
  void checkLogin();
}

function publish(next: OnshapeLogin): OnshapeLogin {
  const fields = ["state", "name", "ended", "kept"] as const;
  // A check that finds nothing new keeps the old object and leaves the listeners alone.
  if (fields.some((field) => next[field] !== record[field])) {
    record = next;
    listeners.tell(record);
  }
  return record;
}

/** Asks Onshape who is signed in. */
export const checkLogin = sharing(check);

async function check(): Promise<OnshapeLogin> {
  await leaving;
  const now = last;
  const found = await whoIsSignedIn();
  // Someone signed out during the question. Going on would write the old name back to the file.
  if (now !== last) return record;
  // This check may have come before the planned one. Left standing, that timer would start a
  // second chain of retries beside this one.
  clock.clear(now.planned);
  if (!found) return checkLater();
  // While failures are being counted the wait has to go on growing, 30 s and then 60 s. Otherwise
  // a clear answer sets it back to the start.
  if (now.failures === 0) now.retryMs = FIRST_RETRY_MS;
  if (!found.signedIn && now.name !== undefined && !now.gaveUp) {
    const outcome = await mend(now);
    if (now !== last) return record;
    // The claim is put to the test at once. If Onshape still sees nobody, `mend` turns it into a
    // failure.
    if (outcome === "signed-in") return check();
    // Counted before it is compared: failures 1 and 2 plan another try, the third falls through.
    // Any outcome other than "failed", such as "code", gives up the first time.
    if (outcome === "failed" && ++now.failures < AGAIN_TRIES) {
      const s = now.retryMs / 1000;
      logLogin(`attempt ${now.failures} of ${AGAIN_TRIES} failed: trying again in ${s} s`);
      return checkLater();
    }
    const why = outcome === "failed" ? "signing in again failed every time" : outcome;
    logLogin(`the login stays ended: ${why}`);
    now.gaveUp = true;
    // `gaveUp` is what stops further tries now. The count returns to 0 so that later checks start
    // from the shortest wait again.
    now.failures = 0;
  }
  return settle(found);
}

async function whoIsSignedIn(): Promise<Session | undefined> {
  const headers = { Accept: "application/json" };
  try {
    return readSessionInfo(
      await ways.ask({ method: "GET", path: SESSION_INFO, headers, background: false }),
    );
  } catch {
    // A network error, or an answer that cannot be read, says nothing about the login. It leads to
    // a later check, not to a signed-out state.
    return undefined;
  }
}

function checkLater(): OnshapeLogin {
  last.planned = clock.setTimeout(() => void checkLogin(), last.retryMs);
  // Doubled after it is used, so this is the wait for the next time: 30, 60, 120, 240, 480, then
  // 600 seconds from there on.
  last.retryMs = Math.min(last.retryMs * 2, LAST_RETRY_MS);
  return record;
}

/** Signs in again, unless the last time only seemed to succeed: that counts as a failure. */
async function mend(now: typeof last): Promise<AgainOutcome> {
  if (now.unproven) {
    now.unproven = false;
    return "failed";
  }
  const { failures } = now;
  const attempts = `${failures} failed attempt${failures > 1 ? "s" : ""}`;
  const before = failures > 0 ? ` (after ${attempts} to sign in again)` : "";
  logLogin(`the login ended: Onshape says nobody is signed in${before}`);
  const outcome = await ways.signInAgain(now.left.signal);
  now.unproven = outcome === "signed-in";
  return outcome;
}

function settle({ signedIn, name }: Session): OnshapeLogin {
  const { kept } = record;
  if (!signedIn) {
    // A name that is still known means that the login was lost. After `signOut` there is none, so
    // the same answer counts as an ordinary signed-out state.
    const ended = last.name !== undefined;
    return publish({ state: "signed-out", name: last.name ?? "", ended, kept });
  }
  last.gaveUp = false;
  last.unproven = false;
  last.failures = 0;
  if (name !== last.name) {
    last.name = name;
    replaceFile(file(), jsonText({ name }), PRIVATE).catch(() => {});
  }
  return publish({ state: "signed-in", name, ended: false, kept });
}

/** Forgets the login, and the password kept for it. */
export function signOut(): Promise<void> {
  // The signal has to be aborted while `last` is still the old login. Replacing it before the
  // first wait lets a running check notice the sign-out.
  last.left.abort();
  clock.clear(last.planned);
  last = nobodys();
  const left = leave();
  // The caller gets the promise with its failure, while `leaving` keeps one without, since a
  // rejection there would make every later check fail.
  leaving = left.catch(() => {});
  return left;
}

async function leave() {
  await onshapeSession().clearStorageData();
  await forgetSignIn();
  await inTurn(() => rm(file(), { force: true })).catch(() => {});
  publish({ state: "signed-out", name: "", ended: false, kept: false });
}
