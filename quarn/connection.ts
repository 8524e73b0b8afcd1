import { mkdirSync, readFileSync } from "node:fs";
import { homedir, hostname } from "node:os";
import { join } from "node:path";
import { replaceFile } from "./keeping/replace-file";

/** Work that takes longer is answered after 25 s, with word that it goes on. */
const PATIENCE = 30_000;

/** Where the desktop application keeps its files. */
export function userData(): string {
  const { APPDATA, XDG_CONFIG_HOME } = process.env;
  if (process.platform === "win32") return join(APPDATA ?? homedir(), "quarn");
  if (process.platform === "darwin")
    return join(homedir(), "Library", "Application Support", "quarn");
  return join(XDG_CONFIG_HOME || join(homedir(), ".config"), "quarn");
}

interface Connection {
  server: string;
  token: string;
}

/** What the application has written into one of its files; nothing when it cannot be read. */
function written(file: string): Record<string, unknown> {
  try {
    return Object(JSON.parse(readFileSync(join(userData(), file), "utf8")));
  } catch {
    return {};
  }
}

function connectionIn(file: string): Connection | undefined {
  const { server, token } = written(file);
  // A sealed token is of use only to the application, which then offers a way of its own.
  const isOpen = server && token && !String(token).startsWith("encrypted:");
  return isOpen ? { server: String(server), token: String(token) } : undefined;
}

/** The quarn that this computer's application uses. */
function connection(): Connection {
  const { QUARN_SERVER: server, QUARN_TOKEN: token } = process.env;
  const known =
    server && token
      ? { server, token }
      : (connectionIn("client-api.json") ?? connectionIn("config.json"));
  if (known) return known;
  const { hosting, account, token: sealed } = written("config.json");
  throw new Error(
    hosting || account || sealed
      ? "quarn is closed on this computer: open the application first"
      : "quarn is not set up on this computer: open the application first",
  );
}

/** What this computer is called by the quarn it uses. */
export function deviceName(): string {
  const usual = hostname().replace(/\.local$/, "");
  return String(written("config.json").device || usual.toLowerCase());
}

/** Has this computer use another quarn. Its application follows at once when it is open. */
export function useQuarn(quarn: Connection): void {
  const record = { account: false, hosting: false, ...quarn, device: deviceName() };
  mkdirSync(userData(), { recursive: true });
  replaceFile(join(userData(), "config.json"), `${JSON.stringify(record, null, 2)}\n`);
}

/** One call, in the protocol's JSON form; `method` as in "QueueService/ListQueue". */
export async function call<T = unknown>(
  method: string,
  request: unknown = {},
  { server, token } = connection(),
  patience = PATIENCE,
): Promise<T> {
  const answer = await fetch(`${server}/quarn.v1.${method}`, {
    method: "POST",
    headers: {
      "Content-Type": "application/json",
      "Connect-Protocol-Version": "1",
      Authorization: `Bearer ${token}`,
    },
    body: JSON.stringify(request),
    signal: AbortSignal.timeout(patience),
  }).catch((error: Error) => {
    const silent = error.name === "TimeoutError";
    throw new Error(
      silent
        ? `quarn at ${server} does not answer`
        : `quarn cannot be reached at ${server}: is the application open there?`,
    );
  });
  const text = await answer.text();
  const told = /^\s*\{/.test(text) ? JSON.parse(text) : {};
  if (!answer.ok) throw new Error(told.message ?? `quarn answered ${answer.status}`);
  return told as T;
}
