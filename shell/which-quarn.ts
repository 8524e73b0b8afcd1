import { joinCode, quarnAddress } from "../bridge/address";
import { track } from "./analytics";
import { leaveQuarn } from "./ask-before-quitting";
import { forgetBlobs } from "./blob-cache";
import { startClientApi } from "./client-api";
import {
  type Config,
  config,
  isConfigured,
  isHost,
  noteConfig,
  restoreLocalProfile,
  saveConfig,
} from "./config";
import { inTurn, replaceFolder } from "./files";
import { userFile } from "./installation";
import { forgetCopies, ownerOf } from "./offline-copies";
import { forgetGiven, giveAgain, reloadWithGiven } from "./opening";
import { broadcast, tell } from "./page-windows";
import { quarnKey } from "./quarn-key";
import { restartAgent, stopAgent } from "./server/agent";
import { type Announcement, hostRuns, startHost, stopHost } from "./server/host";
import { joinQuarn } from "./server/join";
import { hasMade, isQuarnOf } from "./server/known-quarn";
import { accountServer } from "./services";

/**
 * Which quarn this computer uses, and the ways to another. Each way saves the settings record first;
 * then `fitServices` starts and stops what the record calls for.
 */

/** What the pages were last loaded with. */
let loaded = config();
/** The host they were loaded for has yet to announce itself for the first time. */
let isStarting = false;

let settingsRead = () => {};
const afterSettings = new Promise<void>((done) => {
  settingsRead = done;
});

/** The server program takes longest to start and needs nothing of the framework, so it goes ahead. */
export function startHostAhead() {
  if (isHost(config())) startHost((word) => afterSettings.then(() => hosted(word)));
}

/** At start: the pages load with the record as it is now. */
export async function startServices() {
  loaded = config();
  isStarting = isHost(loaded);
  settingsRead();
  // The host went ahead. Where it has failed already, it is about to be started again.
  if (!isStarting) startPrograms();
  await fitOthers();
}

/** Has the server program run as the record calls for. */
export function startPrograms() {
  if (isHost(config())) {
    // An agent of the quarn before goes; the host's own follows its announcement.
    if (!hostRuns()) void stopAgent();
    startHost(hosted);
  } else {
    isStarting = false;
    void stopHost();
    restartAgent();
  }
}

async function fitServices() {
  startPrograms();
  await fitOthers();
}

/** Runs what else the record calls for. */
async function fitOthers() {
  const record = config();
  if (record.account && record.token) await startHeartbeat(record);
  else stopHeartbeat();
  // Last, as everything else works without the command line.
  await startClientApi();
}

let stopHeartbeat = () => {};

/** The protocol's code takes long to load, so a start without an account does without it. */
async function startHeartbeat(record: Config) {
  const heartbeat = await import("./heartbeat");
  // Whoever has changed the settings since fits the services to them.
  if (config() !== record) return;
  stopHeartbeat = heartbeat.stopClientHeartbeat;
  heartbeat.startClientHeartbeat();
}

/** Has the pages start anew that were loaded with the record `before`. */
function reloadPages(before: Config) {
  if (!isConfigured(before)) giveAgain();
  broadcast("navigate", ":reload");
}

/** The common end of a switch to another quarn. */
async function switched() {
  try {
    await fitServices();
  } finally {
    const before = loaded;
    loaded = config();
    reloadPages(before);
    track("settings_changed", { setting: "quarn" });
  }
}

/** The host serves: at every start of its program. */
export async function hosted({ server, token }: Announcement) {
  await noteConfig((now) => {
    // This computer may have turned to another quarn while the host was starting.
    if (!isHost(now) || (now.server === server && now.token === token)) return now;
    return { ...now, server, token };
  });
  if (!isHost(config())) return;
  restartAgent();
  // The token is the quarn's own for as long as its data lasts, wherever it serves. The pages follow
  // it by themselves, and what is being typed in them stays.
  const isSame = isHost(loaded) && loaded.token === token;
  const wasStarting = isStarting;
  const before = loaded;
  loaded = config();
  isStarting = false;
  if (isSame) {
    forgetGiven();
  } else if (wasStarting) {
    tell("panel", "navigate", ":reload");
    reloadWithGiven();
  } else {
    reloadPages(before);
  }
}

/** Somebody else changed the settings file. */
export async function followed(next: Config, previous: Config) {
  if (!isHost(next)) await switched();
  else if (!isHost(previous)) await becomeHost();
}

/**
 * Goes on with the quarn in use at another address, if it is that one. The pages follow it by
 * themselves, and what they hold reaches it there.
 */
export async function followQuarn(address: string): Promise<boolean> {
  const server = quarnAddress(address);
  const before = config();
  const isJoined = isConfigured(before) && !before.account && !before.hosting;
  if (!isJoined || !server || server === before.server) return false;
  if (!(await isQuarnOf(before.token, server))) return false;
  await saveConfig((now) => (now === before ? { ...now, server } : now));
  const after = config();
  // This computer may have turned to another quarn meanwhile.
  if (after.token !== before.token || after.server !== server) return false;
  loaded = after;
  restartAgent();
  for (const kept of ["copies", "blobs"]) {
    const folderOf = (quarn: Config) => userFile(kept, quarnKey(quarn));
    // What cannot go along is read anew.
    await inTurn(() => replaceFolder(folderOf(after), folderOf(before))).catch(() => {});
  }
  return true;
}

/** Answers why this computer could not join, or an empty text. */
export async function join(address: string, code: string): Promise<string> {
  // Whichever of its addresses was typed.
  if (isHost(config()) && (await hasMade(joinCode(code), config())))
    return "This is this computer's own quarn.";
  await leaveQuarn();
  const answer = await joinQuarn(address, code, config().device);
  if ("problem" in answer) return answer.problem;
  const before = config();
  void stopHost();
  try {
    await saveConfig((now) => ({ ...now, account: false, hosting: false, ...answer }));
  } catch (error) {
    if (isHost(before)) {
      // The pages stay, to tell what went wrong.
      startHost(hosted);
    }
    throw error;
  }
  await switched();
  return "";
}

export async function useThisComputer() {
  if (!isHost(config())) await leaveQuarn();
  if (config().account) await restoreLocalProfile();
  if (isHost(config())) await fitServices();
  else await becomeHost();
  track("settings_changed", { setting: "quarn" });
}

async function becomeHost() {
  // Another quarn's address and token would pass for the host's until it announces itself.
  const own = { server: "", token: "", account: false, hosting: true };
  await saveConfig((now) => ({ ...now, ...own }));
  await fitServices();
}

let signingIn: Promise<void> | undefined;

/** Whoever asks while somebody signs in gets the same outcome. */
export function signIn(): Promise<void> {
  signingIn ??= leaveQuarn()
    .then(() => import("./account"))
    .then(({ signInToAccount }) => signInToAccount(accountServer()))
    .then(switched)
    .finally(() => {
      signingIn = undefined;
    });
  return signingIn;
}

export async function signOut() {
  await leaveQuarn();
  const owner = config().account ? ownerOf(config()) : "";
  const { signOutOfAccount } = await import("./account");
  await signOutOfAccount();
  if (owner) Promise.all([forgetCopies(owner), forgetBlobs(owner)]).catch(() => {});
  if (isHost(config())) await fitServices();
  else await switched();
}
