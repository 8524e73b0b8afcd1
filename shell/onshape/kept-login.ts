import { rm } from "node:fs/promises";
import { inTurn, PRIVATE, readJson, replaceNow } from "../files";
import { userFile } from "../installation";
import { jsonText, textOf } from "../json";
import { Listeners } from "../listeners";
import { seal, unseal } from "../secrets";

/**
 * What the person last signed in to Onshape with. The password is only ever written as the system's
 * credential store has sealed it; without a store only the email is kept.
 */
export interface KeptSignIn {
  email: string;
  /** Empty when there is none, or when it no longer opens. */
  password: string;
  /** There is a password, but the store cannot open it. */
  unsealable: boolean;
}

const file = () => userFile("onshape-signin.json");

const changes = new Listeners();
export const onKeptChange = (listener: () => void) => changes.add(listener);

function read() {
  const kept = readJson(file());
  const email = textOf(kept?.email);
  return email ? { email, password: textOf(kept?.password) } : undefined;
}

const write = (kept: { email: string; password?: string | undefined }) =>
  replaceNow(file(), jsonText(kept), PRIVATE);

/** Changes what is kept; a disk that takes nothing costs no more than the next sign-in by hand. */
async function change(how: () => Promise<unknown>) {
  await inTurn(how).catch(() => {});
  changes.tell();
}

export async function savedSignIn(): Promise<KeptSignIn | undefined> {
  const kept = read();
  if (!kept) return undefined;
  const password = kept.password ? unseal(kept.password) : "";
  return { email: kept.email, password, unsealable: Boolean(kept.password) && !password };
}

export const isKept = async () => Boolean((await savedSignIn())?.password);

export const saveSignIn = (email: string, password: string) =>
  change(() => write({ email, password: seal(password) }));

/** Keeps the email for the next sign-in. */
export const forgetPassword = () =>
  change(async () => {
    const kept = read();
    if (kept?.password) await write({ email: kept.email });
  });

export const forgetSignIn = () => change(() => rm(file(), { force: true }));
