import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

/** Where the desktop application keeps its files. */
export function userData(): string {
  const { APPDATA, XDG_CONFIG_HOME } = process.env;
  if (process.platform === "win32") return join(APPDATA ?? homedir(), "quarn");
  if (process.platform === "darwin")
    return join(homedir(), "Library", "Application Support", "quarn");
  return join(XDG_CONFIG_HOME || join(homedir(), ".config"), "quarn");
}

export interface Connection {
  server: string;
  token: string;
}

function connectionIn(file: string): Connection | undefined {
  try {
    const { server, token } = JSON.parse(readFileSync(join(userData(), file), "utf8"));
    // A sealed token is of use only to the application, which then offers a way of its own.
    const isOpen = server && token && !String(token).startsWith("encrypted:");
    return isOpen ? { server, token } : undefined;
  } catch {
    return undefined;
  }
}

/** The quarn that this computer's application uses. */
export function connection(): Connection {
  const { QUARN_SERVER: server, QUARN_TOKEN: token } = process.env;
  const known =
    server && token
      ? { server, token }
      : (connectionIn("client-api.json") ?? connectionIn("config.json"));
  if (!known) throw new Error("quarn is not set up on this computer: open the application first");
  return known;
}

/** One call, in the protocol's JSON form; `method` as in "QueueService/ListQueue". */
export async function call<T = unknown>(
  method: string,
  request: unknown = {},
  { server, token } = connection(),
): Promise<T> {
  const answer = await fetch(`${server}/quarn.v1.${method}`, {
    method: "POST",
    headers: {
      "Content-Type": "application/json",
      "Connect-Protocol-Version": "1",
      Authorization: `Bearer ${token}`,
    },
    body: JSON.stringify(request),
  });
  const text = await answer.text();
  const told = /^\s*\{/.test(text) ? JSON.parse(text) : {};
  if (!answer.ok) throw new Error(told.message ?? `quarn answered ${answer.status}`);
  return told as T;
}
