import { createServer } from "node:http";
import { connect, Socket } from "node:net";
import { listen } from "../listen";

/** The loopback port that plays a host of the outside world. */
type Player = () => Promise<number>;

const players = new Map<string, Player>();

/** Has a port of this computer answer for a host. */
export function play(host: string, port: Player): void {
  players.set(host, port);
}

/** What a browser's context needs to know of the network. */
interface Way {
  server: string;
  bypass: string;
}

let found: (way: Way) => void;
/** The way out for pages and for the shell's requests. */
export const way = new Promise<Way>((resolve) => {
  found = resolve;
});

const HERE = /^(localhost|127(\.\d+){3}|::1)$/;

/** The shell's own calls pass no proxy, so this process itself connects to nothing but this computer. */
function stayHere(): void {
  const connect = Socket.prototype.connect as (this: Socket, ...to: unknown[]) => Socket;
  Socket.prototype.connect = function (this: Socket, ...to: unknown[]) {
    // Node's own functions give all that they were given as one list.
    const [first, second] = to.flat() as [{ host?: string } | number | string, unknown];
    const host = typeof first === "object" ? first.host : typeof first === "number" && second;
    if (typeof host !== "string" || HERE.test(host)) return connect.apply(this, to);
    const error = new Error(`connect ENETUNREACH ${host}`);
    // Later, as a network would say it: only then the caller listens.
    setImmediate(() => this.destroy(Object.assign(error, { code: "ENETUNREACH" })));
    return this;
  };
}

/**
 * The network as far as it goes here: this computer itself, and the hosts that are played on it.
 * Whatever else is asked for finds no connection, so that nothing here ever calls a real service.
 */
export async function openNetwork(): Promise<void> {
  stayHere();
  const proxy = createServer((_request, response) => response.destroy());
  proxy.on("connect", async (request, client, head) => {
    client.on("error", () => {});
    const port = await players.get(request.url?.replace(/:443$/, "") ?? "")?.();
    if (!port) {
      client.destroy();
      return;
    }
    const server = connect(port, "127.0.0.1", () => {
      client.write("HTTP/1.1 200 Connection established\r\n\r\n");
      server.write(head);
      server.pipe(client).pipe(server);
    });
    server.on("error", () => client.destroy());
    server.on("close", () => client.destroy());
    client.on("close", () => server.destroy());
  });
  const server = `http://127.0.0.1:${await listen(proxy)}`;
  proxy.unref();
  found({ server, bypass: "127.0.0.1,localhost" });
}
