import { arch, hostname } from "node:os";
import { Code, ConnectError, createClient } from "@connectrpc/connect";
import { createConnectTransport } from "@connectrpc/connect-web";
import { app, type BrowserWindow } from "electron";
import { ClientKind, ClientService, CloudAccountService } from "../protocol";
import { config, restoreLocalProfile, saveConfig, saveLocalProfile } from "./config";
import { ACCOUNT, inWords } from "./forwarding/network-errors";
import { installed } from "./installation";
import { denyPermissions, signInPage } from "./sign-in-page";
import { clock, surroundings } from "./surroundings";

/** Signing in to the account service on a page of its own, and out again. */

const ANSWER_WITHIN = 15_000;
const POLL_EVERY = 1000;
/** What a call fails with that did not reach the service, or got no answer of its own. */
const NO_ANSWER = [Code.Unknown, Code.Internal, Code.Unavailable, Code.DeadlineExceeded];

/** Has the person sign in, and uses the account from then on; whoever calls starts what it needs. */
export async function signInToAccount(address: string): Promise<void> {
  const server = originOf(address);
  const computer = { deviceName: hostname() || app.getName(), clientKind: ClientKind.DESKTOP };
  // The service tells until when by its own clock, and this computer's may be wrong.
  let now = clock.now();
  const attempt = await accounts(server).beginCloudSignIn(computer, {
    onHeader(headers) {
      now = Date.parse(headers.get("Date") ?? "") || now;
    },
  });
  const until = clock.elapsed() + Number(attempt.expiresAt) - now;
  if (!isOn(server, attempt.signinUrl)) {
    throw new Error("The sync server returned an invalid sign-in address.");
  }
  const window = signInWindow(server);
  try {
    await enter(server, await credential(server, { ...attempt, until }, window));
  } finally {
    if (!window.isDestroyed()) window.destroy();
  }
}

/** The service's own origin; its calls and its page carry a credential, so nobody may listen. */
function originOf(address: string): string {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  const isSafe =
    url?.protocol === "https:" ||
    (url?.protocol === "http:" && ["localhost", "127.0.0.1"].includes(url.hostname));
  if (!url || !isSafe || url.href !== `${url.origin}/`) {
    throw new Error("Enter the HTTPS address of your Quarn sync server.");
  }
  return url.origin;
}

const isOn = (server: string, address: string) =>
  URL.canParse(address) && new URL(address).origin === server;

function signInWindow(server: string): BrowserWindow {
  const window = signInPage(
    {
      width: 500,
      height: 720,
      title: "Sign in to mirelo",
      // The service still knows the person the next time.
      webPreferences: { partition: "persist:quarn-identity" },
    },
    (url) => url.startsWith("https:") || isOn(server, url),
  );
  denyPermissions(window.webContents.session);
  return window;
}

interface Attempt {
  signinUrl: string;
  attemptId: string;
  secret: string;
  until: number;
}

/** Waits until the person has signed in, and gives what the service then gave this computer. */
async function credential(server: string, attempt: Attempt, window: BrowserWindow) {
  const { signinUrl, attemptId, secret, until } = attempt;
  let isPageLost = false;
  window.loadURL(signinUrl).catch(({ code }) => {
    // The page itself may lead on before it has loaded.
    isPageLost = code !== "ERR_ABORTED";
  });
  let lost: unknown;
  while (!window.isDestroyed() && clock.elapsed() < until) {
    try {
      const { ready, token } = await accounts(server).pollCloudSignIn({ attemptId, secret });
      if (ready) return token;
      lost = undefined;
    } catch (failure) {
      // Somebody may be typing: only the service's own word ends that.
      if (isPageLost || !NO_ANSWER.includes(ConnectError.from(failure).code)) throw failure;
      lost = failure;
    }
    await new Promise<void>((done) => clock.setTimeout(done, POLL_EVERY));
  }
  throw lost ?? new Error("Sign-in was canceled or expired.");
}

/** Puts the account in use, or gives its new credential back. */
async function enter(server: string, token: string) {
  try {
    await registerDesktop(server, token);
    await saveLocalProfile();
    await saveConfig(({ device }) => ({ account: true, hosting: false, server, token, device }));
  } catch (error) {
    await accounts(server)
      .revokeCloudCredential({}, bearing(token))
      .catch(() => {});
    throw error;
  }
}

async function registerDesktop(server: string, token: string) {
  const { platform } = surroundings;
  const client = {
    kind: ClientKind.DESKTOP,
    name: hostname() || app.getName(),
    platform: platform === "win32" ? "windows" : platform,
    arch: arch() === "x64" ? "amd64" : arch(),
    version: app.getVersion(),
    canUpdate: installed(),
  };
  await createClient(ClientService, transportTo(server)).registerClient(client, bearing(token));
}

/** Gives up the account and brings back the settings from before it. */
export async function signOutOfAccount(): Promise<void> {
  const { account, server, token } = config();
  if (!account) return;
  try {
    // The person waits for it, however long it takes.
    await accounts(server).revokeCloudCredential({}, { ...bearing(token), timeoutMs: 0 });
  } catch (error) {
    // Already given up elsewhere.
    if (ConnectError.from(error).code !== Code.Unauthenticated) throw error;
  }
  await restoreLocalProfile();
}

const bearing = (token: string) => ({ headers: { Authorization: `Bearer ${token}` } });

const accounts = (server: string) => createClient(CloudAccountService, transportTo(server));

/** Straight to the service, which the settings don't name yet. It follows no redirects. */
const transportTo = (server: string) =>
  createConnectTransport({
    baseUrl: server,
    defaultTimeoutMs: ANSWER_WITHIN,
    fetch: (input, init) =>
      fetch(input, init).catch((failure) => {
        throw inWords(failure, ACCOUNT);
      }),
  });
