/*
 * Puts the state of the app's own update into words: a short badge, and a sentence on what follows
 * from asking for the newest version. Both go through the state's fields in order and stop at the
 * first that applies, so the order of the checks decides which one wins.
 */
import type { UpdateState } from "../../bridge/records";
import type { Look } from "../data/state-badges";

/** What there is to say where the system wants a password for each update. */
export const ASKS_PASSWORD =
  "Updates this copy of quarn when you ask for it, as this system wants your password for that.";
export const ACCOUNT_ASKS_PASSWORD =
  "Updates every headless client on your account when it is safe, and this desktop when you ask for it here, as this system wants your password for that.";

export const FAILED = {
  check: "The last check for updates failed",
  installation: "The update could not be installed",
};

export function updateStanding({ ready, checking, checkedAt }: UpdateState): Look {
  // A version that is ready outranks a check still running.
  if (ready) return { label: "Update ready", tone: "blue" };
  if (checking) return { label: "Checking", tone: "blue" };
  if (checkedAt) return { label: "Up to date", tone: "green" };
  return { label: "Not checked yet", tone: "gray" };
}

/** What comes of the newest version that was asked for at `askedAt`. */
export function whatComes(state: UpdateState, askedAt: number): string {
  const { updatesItself, ready, checking, checkedAt } = state;
  if (!updatesItself) return "This copy of quarn was not installed, so it does not update itself";
  if (ready) return `Restarting into ${ready} once nothing is being sent to a printer`;
  // A check from before the request says nothing about it: asked at 1000, one from 900 still reads
  // as getting.
  if (checking || checkedAt < askedAt)
    return "Getting the newest quarn; it restarts into it when downloaded";
  return "This is the newest quarn";
}
