// Quarns that other computers can join are found by a word to all who listen on the same network.
import { createSocket, type Socket } from "node:dgram";
import type { Who } from "../ports";

const GROUP = "239.255.78.50";
const PORT = 7850;
const WORD = "quarn?";
const WAIT_MS = 700;

/** Answers whoever looks for quarns on the networks of these addresses, until the given call. */
export function answerSearches(addresses: readonly string[], who: Who & { port: number }) {
  if (addresses.length === 0) return () => {};
  // Several programs of one computer can hear the same word.
  const ear = createSocket({ type: "udp4", reuseAddr: true });
  const mouth = createSocket("udp4");
  const sockets = [ear, mouth].map(quiet);
  ear.on("message", (said, { address, port }) => {
    if (said.toString() === WORD) mouth.send(JSON.stringify(who), port, address);
  });
  // Windows hears a group only at all of its addresses.
  ear.bind(PORT, process.platform === "win32" ? undefined : GROUP, () => {
    for (const address of addresses) attempt(() => ear.addMembership(GROUP, address));
  });
  return () => {
    for (const socket of sockets) attempt(() => socket.close());
  };
}

/** The quarns that answer on the networks of these addresses, each with its own. */
export async function search(addresses: readonly string[]): Promise<(Who & { address: string })[]> {
  const found: (Who & { address: string })[] = [];
  const sockets = addresses.map((from) => {
    const socket = quiet(createSocket("udp4"));
    socket.on("message", (said, { address }) => {
      const answer = attempt(() => JSON.parse(said.toString())) as
        | Partial<Who & { port: number }>
        | undefined;
      const { id, name, version, port } = Object(answer);
      if (!id || !name || !version || !Number.isInteger(port)) return;
      found.push({ id, name, version, address: `${address}:${port}` });
    });
    socket.bind(0, from, () => {
      attempt(() => socket.setMulticastInterface(from));
      socket.send(WORD, PORT, GROUP);
    });
    return socket;
  });
  if (sockets.length > 0) await new Promise((done) => setTimeout(done, WAIT_MS));
  for (const socket of sockets) attempt(() => socket.close());
  return found;
}

/** Where a network does not let it be heard, a quarn is joined by its address. */
const quiet = (socket: Socket): Socket => socket.on("error", () => {});

function attempt<T>(work: () => T): T | undefined {
  try {
    return work();
  } catch {
    return undefined;
  }
}
