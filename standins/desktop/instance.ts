import { randomBytes } from "node:crypto";
import { linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { listen } from "../listen";

/** What a later launch hands to the one that runs. */
export interface Launch {
  args: string[];
  folder: string;
  /** What the application added for itself, encoded. */
  data: string;
}

interface Place {
  port: number;
  secret: string;
}

async function hand({ port, secret }: Place, launch?: Launch): Promise<boolean> {
  const init = launch && { method: "POST", body: JSON.stringify(launch) };
  const answer = await fetch(`http://127.0.0.1:${port}/${secret}`, init).catch(() => undefined);
  return answer?.ok ?? false;
}

function read(file: string): Place | undefined {
  try {
    return JSON.parse(readFileSync(file, "utf8"));
  } catch {
    return undefined;
  }
}

/** Whether a launch has the data folder now. */
export async function isTaken(data: string): Promise<boolean> {
  const other = read(join(data, "running.json"));
  return other !== undefined && (await hand(other));
}

/**
 * Takes the data folder for this launch, which then hears of later ones; or gives the way to the
 * launch that has it already.
 */
export async function takeFolder(
  data: string,
  later: (launch: Launch) => void,
): Promise<{ leave(): void } | { hand(launch: Launch): Promise<boolean> }> {
  mkdirSync(data, { recursive: true });
  const file = join(data, "running.json");
  const secret = randomBytes(16).toString("hex");
  const server = createServer(async (request, response) => {
    if (request.url !== `/${secret}`) {
      response.writeHead(403).end();
      return;
    }
    const body = await text(request);
    response.end();
    if (request.method === "POST") later(JSON.parse(body));
  });
  const own = `${file}.${process.pid}`;
  const place: Place = { port: await listen(server), secret };
  writeFileSync(own, JSON.stringify(place), { mode: 0o600 });
  for (;;) {
    try {
      // Fails when another launch has the folder, and is never seen half written.
      linkSync(own, file);
      rmSync(own);
      return { leave: () => rmSync(file, { force: true }) };
    } catch {
      const other = read(file);
      if (other && (await hand(other))) {
        server.close();
        rmSync(own);
        return { hand: (launch) => hand(other, launch) };
      }
      // Left behind by a launch that was killed.
      rmSync(file, { force: true });
    }
  }
}
