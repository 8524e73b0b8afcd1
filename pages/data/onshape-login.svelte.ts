/*
 * Keeps the latest Onshape login that the shell told and shows or hides one banner to match. Each
 * login that arrives first replaces the shared record, then decides about the banner. Watching
 * lasts until the function given back is called.
 */
import type { OnshapeLogin } from "../../bridge/records";
import { hideBanner, showBanner } from "./banners.svelte";
import { followShell } from "./follow-shell";

const BANNER = "onshape-login";

export const NO_PASSWORD =
  "quarn has no password kept to sign in again with: sign in here once and it will keep it.";

/** A login has ended that this computer cannot renew by itself. */
export function noPassword({ ended, kept }: OnshapeLogin): boolean {
  return ended && !kept;
}

/** This computer's Onshape login, as the shell last told it. */
class Login {
  /**
   * Raw state notices only a new record put in its place, not a changed field within it.
   */
  current = $state.raw<OnshapeLogin>({ state: "checking", name: "", ended: false, kept: false });
}

export const onshapeLogin = new Login();

export function watchOnshapeLogin(): () => void {
  const { quarn } = window;
  return followShell(quarn.onshapeLogin, quarn.onOnshapeLogin, (login) => {
    onshapeLogin.current = login;
    // While the login is still being checked, a banner already shown stays until the outcome is
    // known.
    if (login.ended) showEnded(login);
    else if (login.state !== "checking") hideBanner(BANNER);
  });
}

function showEnded(login: OnshapeLogin): void {
  showBanner({
    id: BANNER,
    tone: "warning",
    title: "Your Onshape login has ended",
    detail: noPassword(login)
      ? `${NO_PASSWORD} Parts cannot come from Onshape until then.`
      : "Parts cannot come from Onshape until you sign in again.",
    actions: [{ label: "Sign in", run: () => window.quarn.signInToOnshape() }],
    dismissible: true,
  });
}
