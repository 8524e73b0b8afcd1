import { mkdirSync, readFileSync } from "node:fs";
import type { Server } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import type { Seed } from "./feature";
import { FEATURES } from "./features";
import { holdFolder } from "./keeping/folder-lock";
import { networkOf } from "./pairing/network";
import { PORTS } from "./ports";
import { Quarn } from "./quarn";
import { isSown, sow } from "./seeds";
import { serverOf } from "./server";

export interface HostOptions {
  /** Opens /simulation beside the server's own token. */
  secret?: string;
  /** What there is at the very first start. */
  seed?: Seed;
  speed?: number;
  /** It is the one behind the account service. */
  isAccount?: boolean;
  /** The ports to try in turn. */
  ports?: number[];
}

/** The port that a file asks for at the first start. */
function portIn(file: string): number[] {
  try {
    const { port } = JSON.parse(readFileSync(file, "utf8"));
    return Number.isInteger(port) && port > 0 && port < 65_536 ? [port] : [];
  } catch {
    return [];
  }
}

async function listen(server: Server, ports: number[]): Promise<number> {
  for (const port of ports) {
    const free = await new Promise<boolean>((resolve, reject) => {
      // Some ports the system keeps for itself.
      server.once("error", (error: NodeJS.ErrnoException) =>
        /^(EADDRINUSE|EACCES)$/.test(error.code ?? "") ? resolve(false) : reject(error),
      );
      server.listen(port, "127.0.0.1", () => resolve(true));
    });
    server.removeAllListeners("error");
    if (free) return (server.address() as AddressInfo).port;
  }
  throw new Error("every port a quarn can listen on is taken");
}

/** A quarn with its data in `folder`, listening until `close`. */
export async function host(folder: string, options: HostOptions = {}) {
  const { secret, seed = "empty", speed = 1, isAccount = false, ports } = options;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const release = await holdFolder(folder);
  const quarn = new Quarn(folder, speed);
  quarn.isAccount = isAccount;
  if (!isSown(quarn)) await sow(quarn, seed);
  for (const feature of FEATURES) feature.start?.(quarn);
  const server = serverOf(quarn, secret);
  // Calls are held and streams stay open for longer than any limit on requests.
  server.requestTimeout = 0;
  // Other computers look for it where it was.
  const last = quarn.port.value ? [quarn.port.value] : portIn(join(folder, "host.json"));
  const port = await listen(server, ports ?? [...last, ...PORTS, 0]);
  // Those who sign in to an account come by another way.
  if (!isAccount) networkOf(quarn).lead(server, port);
  if (quarn.port.value !== port) quarn.port.value = port;
  return {
    quarn,
    server,
    address: `http://127.0.0.1:${port}`,
    close(): void {
      quarn.close();
      release();
      server.close();
      server.closeAllConnections();
    },
  };
}
