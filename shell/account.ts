/** The account service: signing in and out, and this computer's word to it that it is there. */

const UNAVAILABLE = "Accounts are not available in this version of quarn.";

export const accountServer = () => "";

export async function signInToAccount(_server: string): Promise<void> {
  throw new Error(UNAVAILABLE);
}

/** Gives up the account and brings back the settings from before it. */
export async function signOutOfAccount(): Promise<void> {}

export function startClientHeartbeat() {}

export function stopClientHeartbeat() {}

/** Asks for the newest version on all of the account's computers. */
export async function requestQuarnUpdate(): Promise<void> {
  throw new Error(UNAVAILABLE);
}
