import { rm } from "node:fs/promises";
import type { OnshapeLogin } from "../../bridge/records";
import { inTurn, PRIVATE, readJson, replaceFile } from "../files";
import { userFile } from "../installation";
import { jsonText, textOf } from "../json";
import { Hearers } from "../listeners";
import { clock, type Timer } from "../surroundings";
import { readSessionInfo, type Session } from "./answers";
import { forgetSignIn, isKept, onKeptChange } from "./kept-sign-in";
import type { AskOnshape } from "./requests";
import { onshapeSession } from "./session";
import { type AgainOutcome, logLogin } from "./sign-in-again";

/** Who is signed in to Onshape on this computer. A login that Onshape has ended is mended here. */

const SESSION_INFO = "/api/users/sessioninfo";
const AGAIN_TRIES = 3;
const FIRST_RETRY_MS = 30_000;
const LAST_RETRY_MS = 10 * 60_000;

let record: OnshapeLogin = { state: "checking", name: "", ended: false, kept: false };
const hearers = new Hearers<[login: OnshapeLogin]>();

export const login = (): OnshapeLogin => record;
export const onLogin = (hear: (login: OnshapeLogin) => void) => hearers.add(hear);

let request: AskOnshape;
let signInAgain: (stop: AbortSignal) => Promise<AgainOutcome>;

/** Whose login this computer had last; none after a sign-out. */
let remembered: string | undefined;
/** Ends what was begun for a login when the person signs out of it. */
let stay = new AbortController();
let leaving: Promise<unknown> = Promise.resolve();

let retryMs = FIRST_RETRY_MS;
let planned: Timer | undefined;
let failures = 0;
let gaveUp = false;
/** Signing in again succeeded, and no check has seen that it did. */
let unproven = false;

const file = () => userFile("onshape.json");

export async function startLogin(ask: AskOnshape, again: typeof signInAgain): Promise<void> {
  request = ask;
  signInAgain = again;
  const kept = await readJson(file());
  if (kept) remembered = textOf(kept.name);
  record = { state: "checking", name: remembered ?? "", ended: false, kept: await isKept() };
  onKeptChange(async () => {
    const now = await isKept();
    publish({ ...record, kept: now });
  });
  logLogin(
    `started: ${kept ? "a login was remembered" : "no login remembered"}, a password ${record.kept ? "is" : "is not"} kept to sign in again with`,
  );
  void checkLogin();
}

function publish(next: OnshapeLogin): OnshapeLogin {
  const fields = ["state", "name", "ended", "kept"] as const;
  if (fields.some((field) => next[field] !== record[field])) {
    record = next;
    hearers.tell(record);
  }
  return record;
}

let running: Promise<OnshapeLogin> | undefined;
let following: Promise<OnshapeLogin> | undefined;

/** Asks Onshape who is signed in. Who asks while that is being done shares one more check after it. */
export function checkLogin(): Promise<OnshapeLogin> {
  if (!running) {
    running = check().finally(() => {
      running = undefined;
    });
    return running;
  }
  following ??= running.then(() => {
    following = undefined;
    return checkLogin();
  });
  return following;
}

async function check(): Promise<OnshapeLogin> {
  await leaving;
  const { signal } = stay;
  const found = await whoIsSignedIn();
  if (signal.aborted) return record;
  clock.clear(planned);
  if (!found) return checkLater();
  if (failures === 0) retryMs = FIRST_RETRY_MS;
  if (!found.signedIn && remembered !== undefined && !gaveUp) {
    const outcome = await mend(signal);
    if (signal.aborted) return record;
    if (outcome === "signed-in") return check();
    if (outcome === "failed" && ++failures < AGAIN_TRIES) {
      const s = retryMs / 1000;
      logLogin(`attempt ${failures} of ${AGAIN_TRIES} failed: trying again in ${s} s`);
      return checkLater();
    }
    const why = outcome === "failed" ? "signing in again failed every time" : outcome;
    logLogin(`the login stays ended: ${why}`);
    gaveUp = true;
    failures = 0;
  }
  return settle(found);
}

async function whoIsSignedIn(): Promise<Session | undefined> {
  const headers = { Accept: "application/json" };
  try {
    return readSessionInfo(
      await request({ method: "GET", path: SESSION_INFO, headers, background: false }),
    );
  } catch {
    return undefined;
  }
}

function checkLater(): OnshapeLogin {
  planned = clock.setTimeout(() => void checkLogin(), retryMs);
  retryMs = Math.min(retryMs * 2, LAST_RETRY_MS);
  return record;
}

/** Signs in again, unless the last time only seemed to succeed: that counts as a failure. */
async function mend(signal: AbortSignal): Promise<AgainOutcome> {
  if (unproven) {
    unproven = false;
    return "failed";
  }
  const attempts = `${failures} failed attempt${failures > 1 ? "s" : ""}`;
  const before = failures > 0 ? ` (after ${attempts} to sign in again)` : "";
  logLogin(`the login ended: Onshape says nobody is signed in${before}`);
  const outcome = await signInAgain(signal);
  unproven = outcome === "signed-in";
  return outcome;
}

function settle({ signedIn, name }: Session): OnshapeLogin {
  const { kept } = record;
  if (!signedIn) {
    const ended = remembered !== undefined;
    return publish({ state: "signed-out", name: remembered ?? "", ended, kept });
  }
  gaveUp = false;
  unproven = false;
  failures = 0;
  if (name !== remembered) {
    remembered = name;
    replaceFile(file(), jsonText({ name }), PRIVATE).catch(() => {});
  }
  return publish({ state: "signed-in", name, ended: false, kept });
}

/** Forgets the login, and the password kept for it. */
export function signOut(): Promise<void> {
  stay.abort();
  stay = new AbortController();
  clock.clear(planned);
  const left = leave();
  leaving = left.catch(() => {});
  return left;
}

async function leave() {
  await onshapeSession().clearStorageData();
  await forgetSignIn();
  remembered = undefined;
  gaveUp = false;
  unproven = false;
  failures = 0;
  await inTurn(() => rm(file(), { force: true })).catch(() => {});
  publish({ state: "signed-out", name: "", ended: false, kept: false });
}
