/** Where a quarn listens, or on the next port that is free; those who look for one look there. */
export const FIRST_PORT = 7850;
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
    const answer = await fetch(`http://127.0.0.1:${port}${WHO}`, {
      signal: AbortSignal.timeout(2000),
    });
    const { id, name, version } = (await answer.json()) as Partial<Who>;
    return id && name && version ? { id, name, version } : undefined;
  } catch {
    return undefined;
  }
}
