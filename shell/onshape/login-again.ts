import type { BrowserWindow } from "electron";
import { track } from "../analytics";
import { logLine } from "../logs";
import { signInPage } from "../sign-in-page";
import { clock, type Timer } from "../surroundings";
import { type KeptSignIn, savedSignIn } from "./kept-login";
import { fill, signInAddress } from "./login-form";
import { nextSignIn, type SignInOutcome } from "./login-watch";
import { onshapeSession } from "./session";
import { TIMEOUT_MS } from "./transport";

/** How long Onshape may take to answer a sign-in. */
const ANSWER_MS = 30_000;

/** "none-kept" and "unsealable": there is no password to try with, or it no longer opens. */
export type AgainOutcome = SignInOutcome | "none-kept" | "unsealable";

export const logLogin = (sentence: string) => logLine("onshape-login.log", sentence);

const NOTHING_TO_TRY = {
  "none-kept":
    "no password is kept to sign in again with (a login made before quarn kept one, or signed in with no keychain): not trying",
  unsealable:
    "a password is kept but no longer opens (the keychain was reset, or the file came from another computer): nothing to sign in again with",
};

/** Tries once to sign in with the kept password, out of sight. */
export async function signInAgain(stop: AbortSignal): Promise<AgainOutcome> {
  const kept = await savedSignIn();
  let outcome: AgainOutcome;
  if (kept?.password) {
    logLogin("signing in again with the kept password");
    outcome = await attempt(kept, stop);
    logLogin(`signing in again came out: ${outcome}`);
  } else {
    outcome = kept?.unsealable ? "unsealable" : "none-kept";
    logLogin(NOTHING_TO_TRY[outcome]);
  }
  track("onshape_signed_in_again", { outcome });
  return outcome;
}

async function attempt(kept: KeptSignIn, stop: AbortSignal): Promise<SignInOutcome> {
  const window = signInPage({
    show: false,
    webPreferences: { session: onshapeSession(), backgroundThrottling: false },
  });
  let limit: Timer | undefined;
  // A page that never loads must not hold up every later check.
  const stopped = new Promise<SignInOutcome>((done) => {
    const fail = () => done("failed");
    limit = clock.setTimeout(fail, TIMEOUT_MS);
    if (stop.aborted) fail();
    else stop.addEventListener("abort", fail, { once: true });
  });
  try {
    return await Promise.race([stopped, signIn(window, kept)]);
  } catch {
    return "failed";
  } finally {
    clock.clear(limit);
    if (!window.isDestroyed()) window.destroy();
  }
}

async function signIn({ webContents }: BrowserWindow, { email, password }: KeptSignIn) {
  await webContents.loadURL(signInAddress(email));
  const answered = nextSignIn(ANSWER_MS);
  const outcome = (await fill(webContents, password)) ? await answered : "failed";
  if (outcome === "signed-in") await onshapeSession().cookies.flushStore();
  return outcome;
}
