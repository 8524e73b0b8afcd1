import { once } from "node:events";
import { get, type IncomingMessage } from "node:http";
import { json } from "node:stream/consumers";

/**
 * Where a quarn listens, or on the next port that is free; those who look for one look there. One
 * that finds all of them taken listens elsewhere and is reached by its address.
 */
const FIRST_PORT = 7850;
export const PORTS = Array.from({ length: 20 }, (_, at) => FIRST_PORT + at);

export interface Who {
  id: string;
  name: string;
  version: string;
}

/** Where a quarn says who it is, to anyone who asks. */
export const WHO = "/quarn";

/** Who answers at this port of this computer. */
export async function whoAt(port: number): Promise<Who | undefined> {
  try {
    // Every start asks this, and the first `fetch` of a program takes long to load.
    const signal = AbortSignal.timeout(2000);
    const request = get({ host: "127.0.0.1", port, path: WHO, signal });
    const [answer] = (await once(request, "response")) as [IncomingMessage];
    const { id, name, version } = (await json(answer)) as Partial<Who>;
    return id && name && version ? { id, name, version } : undefined;
  } catch {
    return undefined;
  }
}
