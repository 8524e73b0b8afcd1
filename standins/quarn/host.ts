import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import type { Server } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import type { Seed } from "./feature";
import { FEATURES } from "./features";
import { PORTS, whoAt } from "./ports";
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

/**
 * Another program that still works on the same folder ends soon, or this one must not begin. Gives
 * the port it had, where other computers will look for this one.
 */
async function waitForOthers(place: string): Promise<number[]> {
  if (!existsSync(place)) return [];
  const { id, port } = JSON.parse(readFileSync(place, "utf8")) as { id: string; port: number };
  const giveUp = Date.now() + 15_000;
  while ((await whoAt(port))?.id === id) {
    if (Date.now() > giveUp) throw new Error(`a quarn with this data already runs at port ${port}`);
    await new Promise((resolve) => setTimeout(resolve, 200));
  }
  return [port];
}

async function listen(server: Server, ports: number[]): Promise<number> {
  for (const port of ports) {
    const free = await new Promise<boolean>((resolve, reject) => {
      server.once("error", (error: NodeJS.ErrnoException) =>
        error.code === "EADDRINUSE" ? resolve(false) : reject(error),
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
  const place = join(folder, "host.json");
  const last = await waitForOthers(place);
  const quarn = new Quarn(folder, speed);
  quarn.isAccount = isAccount;
  if (!isSown(quarn)) await sow(quarn, seed);
  for (const feature of FEATURES) feature.start?.(quarn);
  const server = serverOf(quarn, secret);
  // Calls are held and streams stay open for longer than any limit on requests.
  server.requestTimeout = 0;
  const port = await listen(server, ports ?? [...last, ...PORTS, 0]);
  quarn.address = `http://127.0.0.1:${port}`;
  writeFileSync(`${place}.new`, JSON.stringify({ id: quarn.identity.id, port }), { mode: 0o600 });
  renameSync(`${place}.new`, place);
  return {
    quarn,
    server,
    address: quarn.address,
    close(): void {
      quarn.close();
      server.close();
      server.closeAllConnections();
    },
  };
}
