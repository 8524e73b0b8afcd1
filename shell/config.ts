import { mkdirSync, watch } from "node:fs";
import { readFile } from "node:fs/promises";
import { hostname } from "node:os";
import { keepCopy, settingsText } from "./damaged-config";
import { inTurn, PRIVATE, replaceFile, replaceNow } from "./files";
import { userFile } from "./installation";
import { jsonText, objectIn, textOf } from "./json";
import { seal, unseal } from "./secrets";
import { clock, type Timer } from "./surroundings";

/** Which quarn this computer uses, and how. */
export interface Config {
  /** Signed in to the account service. */
  readonly account?: boolean;
  /** This computer runs the quarn itself. */
  readonly hosting: boolean;
  /** The address calls are sent to; empty when none. */
  readonly server: string;
  /** Always in the clear here; sealed in the file while signed in. */
  readonly token: string;
  /** This computer's name, as the quarn knows it. */
  readonly device: string;
}

/** How long after an outside edit the file is read, so that several writes count once. */
const SETTLE_MS = 400;
/** When settings that could not be written are tried again. */
const WRITE_AGAIN_MS = 60_000;
const SEALED = "encrypted:";

const defaultDevice = () =>
  hostname()
    .replace(/\.local$/, "")
    .toLowerCase();

let current: Config = { hosting: false, server: "", token: "", device: defaultDevice() };
let saves = 0;

/** The record in use. It is replaced by every save, never changed: the same object means no save. */
export const config = (): Config => current;

export const isConfigured = ({ server, token }: Config) => server !== "" && token !== "";

/** In an account the quarn runs elsewhere, whatever the record says beside it. */
export const isHost = ({ account, hosting }: Config) => hosting && !account;

/** Whether both point to the same quarn in the same way. */
const sameQuarn = (a: Config, b: Config) =>
  !a.account === !b.account &&
  a.hosting === b.hosting &&
  a.server === b.server &&
  a.token === b.token;

/** Reads the record, before the framework is ready: an account's token is still sealed then. */
export function loadConfig(): void {
  try {
    // Nothing can start before this is known.
    current = readConfig(settingsText(), current.device) ?? current;
  } catch {
    // On a new computer there is none.
  }
}

/** Opens the token that `loadConfig` found, once the framework is ready. */
export function openToken(): void {
  current = decodeConfig(current);
}

/**
 * Writes the next record and puts it in use; when that fails the old one stays. The next record may
 * depend on the one in use when its turn comes: giving that one back saves nothing.
 */
export async function saveConfig(next: Config | ((now: Config) => Config)): Promise<void> {
  saves++;
  try {
    await inTurn(async () => {
      const record = typeof next === "function" ? next(current) : next;
      if (record === current) return;
      await write(record);
      current = record;
    });
  } finally {
    saves--;
  }
}

async function write(record: Config) {
  const text = jsonText(encodeConfig(record));
  await replaceNow(userFile("config.json"), text, PRIVATE);
  keepCopy(text);
}

/** Puts in use what is so, whether it can be written or not. */
export async function noteConfig(next: (now: Config) => Config): Promise<void> {
  try {
    await saveConfig(next);
  } catch (error) {
    console.error("config.json:", error);
    current = next(current);
    writeLater();
  }
}

function writeLater() {
  const again = () => void inTurn(() => write(current)).catch(writeLater);
  clock.setTimeout(again, WRITE_AGAIN_MS).unref();
}

/** Reads a settings text, which may have been written by hand; nothing when it is no JSON object. */
export function readConfig(text: string, device: string): Config | undefined {
  const found = objectIn(text);
  if (!found) return undefined;
  const server = textOf(found.server);
  const token = textOf(found.token);
  return {
    ...(found.account === true && { account: true }),
    hosting: typeof found.hosting === "boolean" ? found.hosting : !(server && token),
    server,
    token,
    device: textOf(found.device) || device,
  };
}

/** Seals an account's token for the file. */
function encodeConfig(record: Config): Config {
  if (!record.account || !record.token) return record;
  const sealed = seal(record.token);
  if (!sealed) {
    throw new Error("Secure credential storage is unavailable. Sign-in was not saved.");
  }
  return { ...record, token: SEALED + sealed };
}

/** Opens a sealed token; one that no longer opens counts as none. */
function decodeConfig(record: Config): Config {
  if (!record.account || !record.token.startsWith(SEALED)) return record;
  return { ...record, token: unseal(record.token.slice(SEALED.length)) };
}

/** Takes up changes that someone else makes to the file. */
export function followConfig(changed: (next: Config, previous: Config) => void) {
  let settling: Timer | undefined;
  const touched = (_event: string, name: string | null) => {
    if (name !== null && name !== "config.json") return;
    clock.clear(settling);
    settling = clock.setTimeout(() => void take(changed), SETTLE_MS);
  };
  try {
    mkdirSync(userFile(), { recursive: true });
    watch(userFile(), touched).on("error", () => {});
  } catch {
    // Then such changes are seen at the next start.
  }
}

async function take(changed: (next: Config, previous: Config) => void) {
  const previous = current;
  const text = await readFile(userFile("config.json"), "utf8").catch(() => "");
  // The change is our own, or our own will overwrite it.
  if (saves > 0 || current !== previous) return;
  const found = readConfig(text, previous.device);
  const next = found && decodeConfig(found);
  if (!next || sameQuarn(next, previous)) return;
  keepCopy(text);
  current = next;
  changed(next, previous);
}

/** Keeps the record in use before an account takes its place. */
export async function saveLocalProfile() {
  if (current.account) return;
  await replaceFile(userFile("local-profile.json"), JSON.stringify(current), PRIVATE);
}

/** Brings back the record kept before the account, or an empty one. */
export async function restoreLocalProfile(): Promise<Config> {
  const text = await readFile(userFile("local-profile.json"), "utf8").catch(() => "");
  const { device } = current;
  const kept = readConfig(text, device) ?? { hosting: false, server: "", token: "", device };
  await saveConfig({ ...kept, account: false });
  return current;
}
