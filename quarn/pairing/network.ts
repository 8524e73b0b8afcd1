import { once as occurs } from "node:events";
import { createServer, type Server, type ServerResponse } from "node:http";
import { isIPv6 } from "node:net";
import { networkInterfaces } from "node:os";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { VERSION } from "../version";
import type { Access } from "./access";
import { answerSearches } from "./search";

/** The calls without a token, and the most that they take. */
const OPEN = ["/quarn.v1.PairService/Join", "/quarn.v1.PairService/Prove"];
const OPEN_BYTES = 4096;
const OPEN_MS = 10_000;

/** This computer's addresses on its networks; QUARN_SIMULATION_NETWORK names others in their place. */
export function networkAddresses(): string[] {
  const played = process.env.QUARN_SIMULATION_NETWORK;
  if (played !== undefined) return played.split(",").filter(Boolean);
  const all = Object.values(networkInterfaces()).flatMap((some) => some ?? []);
  // Those that begin so are of no use without the name of a network card.
  const others = all.filter((one) => !one.internal && !one.address.startsWith("fe80:"));
  const short = others.filter(({ family }) => family === "IPv4");
  return (short.length > 0 ? short : others).map(({ address }) => address);
}

function refuse(response: ServerResponse, status: number, code: string, message: string): void {
  response.writeHead(status, { "Content-Type": "application/json", Connection: "close" });
  response.end(JSON.stringify({ code, message }));
}

/** Lets in whoever has a token, or a code to get one with; nothing else of a request is read before. */
function doorTo(inside: Server, access: Access): Server {
  // A part may take long on its way, and only from those who are let in.
  return createServer({ requestTimeout: 0 }, (request, response) => {
    const { method, url, headers } = request;
    if (method === "POST" && url && OPEN.includes(url)) {
      if (!(Number(headers["content-length"]) <= OPEN_BYTES))
        return refuse(response, 413, "resource_exhausted", "that is more than a code and a name");
      const late = setTimeout(() => request.destroy(), OPEN_MS);
      request.once("close", () => clearTimeout(late));
    } else if (!access.allows(headers.authorization))
      return refuse(response, 401, "unauthenticated", "this computer is not joined to this quarn");
    inside.emit("request", request, response);
  });
}

/**
 * Where other computers reach this quarn: on every network of this computer from the first invitation
 * on, for as long as it is open or a computer that joined may call. Otherwise nowhere.
 */
class Network {
  readonly #quarn: Quarn;
  readonly #doors = new Map<string, Server>();
  #inside: { server: Server; port: number } | undefined;
  #settling: Promise<unknown> = Promise.resolve();
  #endSearches = () => {};

  constructor(quarn: Quarn) {
    this.#quarn = quarn;
    quarn.atEnd(() => this.#keep([]));
  }

  /** Where others reach it now. */
  get addresses(): string[] {
    const port = this.#inside?.port;
    return [...this.#doors.keys()].map(
      (address) => `http://${isIPv6(address) ? `[${address}]` : address}:${port}`,
    );
  }

  /** The server that answers whoever is let in, and the port that it has on this computer. */
  lead(server: Server, port: number): void {
    this.#inside = { server, port };
    if (this.#quarn.access.isShared) void this.settle();
  }

  /** Opens and closes what is called for now; gives the addresses for others. */
  settle(): Promise<string[]> {
    const settled = this.#settling.then(() => this.#settle());
    this.#settling = settled;
    return settled;
  }

  async #settle(): Promise<string[]> {
    const { access } = this.#quarn;
    if (!this.#inside || this.#quarn.isClosed) return [];
    const { server, port } = this.#inside;
    const before = [...this.#doors.keys()].join();
    const wanted = access.isShared ? networkAddresses() : [];
    this.#keep(wanted);
    for (const address of wanted) {
      if (this.#doors.has(address)) continue;
      const door = doorTo(server, access);
      try {
        await occurs(door.listen(port, address), "listening");
        this.#doors.set(address, door);
      } catch {
        // Another program has that port there, or the network has just gone.
      }
    }
    if (this.#quarn.isClosed) this.#keep([]);
    const open = [...this.#doors.keys()];
    if (open.join() !== before) {
      this.#endSearches();
      const { identity } = this.#quarn;
      this.#endSearches = answerSearches(open, { ...identity, version: VERSION, port });
    }
    return this.addresses;
  }

  /** Closes all doors but those at these addresses. */
  #keep(wanted: readonly string[]): void {
    for (const [address, door] of this.#doors) {
      if (wanted.includes(address)) continue;
      this.#doors.delete(address);
      door.close();
      door.closeAllConnections();
    }
    if (this.#doors.size === 0) this.#endSearches();
  }
}

export const networkOf = once((quarn) => new Network(quarn));
