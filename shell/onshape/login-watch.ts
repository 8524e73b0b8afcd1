import type { Session } from "electron";
import { ONSHAPE } from "../../bridge/onshape";
import { objectIn, textOf } from "../json";
import { clock } from "../surroundings";
import { forgetPassword, savedSignIn, saveSignIn } from "./kept-login";

/** How a sign-in came out. "code" and "captcha" are what Onshape wants besides the password. */
export type SignInOutcome = "signed-in" | "failed" | "code" | "captcha" | "refused";

interface Typed {
  email: string;
  password: string;
  /** A second factor's code went with them. */
  code: boolean;
}

const CALLS = { urls: [`${ONSHAPE}/api/users/session*`, `${ONSHAPE}/api/v*/users/session*`] };

interface Call {
  method: string;
  url: string;
}

const isSignIn = ({ method, url }: Call) =>
  method === "POST" && /^\/api\/(v\d+\/)?users\/session$/.test(new URL(url).pathname);

/** Sign-ins under way, by the number of their request. */
const typed = new Map<number, Typed>();
let waiting: ((outcome: SignInOutcome) => void)[] = [];

/**
 * Looks on while the person signs in to Onshape, to keep what they typed once Onshape has taken it.
 * The requests themselves are never changed.
 */
export function watchSignIns({ webRequest }: Session) {
  webRequest.onBeforeRequest(CALLS, (details, go) => {
    const bytes = (details.uploadData ?? []).flatMap((part) => part.bytes ?? []);
    const found = isSignIn(details) && typedIn(Buffer.concat(bytes));
    if (found) typed.set(details.id, found);
    go({});
  });
  webRequest.onCompleted(CALLS, (details) => {
    if (!isSignIn(details)) return;
    const code = typed.get(details.id)?.code ?? false;
    void ended(details.id, outcomeOf(details.statusCode, details.responseHeaders, code));
  });
  webRequest.onErrorOccurred(CALLS, (details) => {
    if (isSignIn(details)) void ended(details.id, "failed");
  });
}

function typedIn(body: Buffer): Typed | undefined {
  const found = objectIn(body.toString("utf8"));
  const [email = "", password = "", totp] = [found?.email, found?.password, found?.totp].map(
    textOf,
  );
  return email && password ? { email, password, code: Boolean(totp) } : undefined;
}

function outcomeOf(
  status: number,
  headers: Record<string, string[]> = {},
  code: boolean,
): SignInOutcome {
  if (status >= 200 && status < 400) return "signed-in";
  if (status !== 401) return "failed";
  const name = Object.keys(headers).find((one) => one.toLowerCase() === "www-authenticate");
  const wanted = [(name && headers[name]) || []].flat().join(" ").toUpperCase();
  if (wanted.startsWith("OTP")) return "code";
  if (wanted.startsWith("RECAPTCHA")) return "captcha";
  return code ? "code" : "refused";
}

async function ended(id: number, outcome: SignInOutcome) {
  const given = typed.get(id);
  typed.delete(id);
  if (given && outcome === "signed-in") await saveSignIn(given.email, given.password);
  if (given && outcome === "refused" && (await savedSignIn())?.email === given.email)
    await forgetPassword();
  const told = waiting;
  waiting = [];
  for (const tell of told) tell(outcome);
}

/** How the next sign-in comes out, in whichever window; "failed" when none does in time. */
export function nextSignIn(limitMs: number): Promise<SignInOutcome> {
  return new Promise((tell) => {
    const limit = clock.setTimeout(() => tell("failed"), limitMs);
    waiting.push((outcome) => {
      clock.clear(limit);
      tell(outcome);
    });
  });
}
