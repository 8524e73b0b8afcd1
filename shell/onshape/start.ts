/*
 * Connects the login, the queue of requests and the passthrough, and tells the pages when login or
 * queue change. Every request goes through the one queue, whether it comes from the login or the
 * passthrough.
 */
import { track } from "../analytics";
import { broadcast } from "../page-windows";
import { clock } from "../surroundings";
import { looksSignedOut } from "./answers";
import { checkLogin, login, onLogin, startLogin } from "./login";
import { signInAgain } from "./login-again";
import { watchSignIns } from "./login-watch";
import { startPassthrough } from "./passthrough";
import { createQueue } from "./queue";
import { onshapeSession } from "./session";
import { createTransport } from "./transport";

/** Least time between two snapshots of the queue that the pages get. */
const QUEUE_TOLD_MS = 250;

/**
 * The session is asked for inside the function, so merely importing this module does not touch
 * Electron's session.
 */
const queue = createQueue((request) => createTransport(onshapeSession())(request), {
  changed: tellSoon,
});

export const onshapeQueue = queue.state;

let tells = false;
/**
 * The first change starts the timer and later ones join it. The state is read when it fires, so
 * the last change is included.
 */
function tellSoon() {
  if (tells) return;
  tells = true;
  clock.setTimeout(() => {
    tells = false;
    broadcast("onshapeQueueChanged", queue.state());
  }, QUEUE_TOLD_MS);
}

/** Starts the login's session, the queue of requests and the agent's way to it. */
export async function startOnshape(): Promise<void> {
  onLogin((record) => broadcast("onshapeLoginChanged", record));
  let before = login().state;
  onLogin(({ state, ended }) => {
    if (before === "signed-out" && state === "signed-in") track("onshape_signed_in");
    // Going from checking to signed-out counts only with ended set; otherwise a start without a
    // login would be tracked as a sign-out.
    if (state === "signed-out" && (before === "signed-in" || (before === "checking" && ended)))
      track("onshape_signed_out", { ended });
    before = state;
  });
  watchSignIns(onshapeSession());
  await startLogin(queue.request, signInAgain);
  await startPassthrough({
    request: queue.request,
    login,
    onLogin,
    answered(answer) {
      if (looksSignedOut(answer)) void checkLogin();
    },
  });
}
