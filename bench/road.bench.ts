import { createHash, randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { openApplication } from "../tests/application";
import type { Figure } from "../tools/figure";

const CALL = "/quarn.v1.QueueService/ListQueue";
const ANSWER = randomBytes(2000);
const FILE = randomBytes(20 * 1024 * 1024);

/** How long a page takes to read an address, in milliseconds. */
const read = (page: Page, address: string, method: string) =>
  page.evaluate(
    async ([address, method]) => {
      // The page's own clock leaves out the trip of evaluate itself, and arrayBuffer waits for the
      // whole body, not just the headers.
      const start = performance.now();
      const headers = method === "POST" ? { "Content-Type": "application/proto" } : undefined;
      await (await fetch(address, { method, headers })).arrayBuffer();
      return performance.now() - start;
    },
    [address, method] as const,
  );

/** Lifts the page's policy, so that one and the same page can also read without the shell. */
async function reachAll(page: Page): Promise<void> {
  const session = await page.context().newCDPSession(page);
  await session.send("Page.setBypassCSP", { enabled: true });
  // A policy is fixed when its document loads, so the bypass needs a fresh load to take hold.
  await page.reload();
}

/** The usual times of several ways, taken in turns; what disturbs one round is left out. */
async function compare(rounds: number, ...ways: (() => Promise<number>)[]): Promise<number[]> {
  const times = ways.map(() => [] as number[]);
  for (let round = 0; round < rounds; round++)
    for (const [index, way] of ways.entries()) times[index]?.push(await way());
  // Takes the time a quarter of the way up the sorted list: index 100 of 400 rounds, index 5 of
  // 20. A few slow rounds end up far behind it.
  return times.map((one) => one.sort((a, b) => a - b)[rounds >> 2] ?? 0);
}

/** What the way through the shell costs a page. */
export default async function road(): Promise<Figure[]> {
  const sha = createHash("sha256").update(FILE).digest("hex");
  const server = createServer((request, response) => {
    // The page has another origin than this server, and a POST of application/proto makes the
    // browser ask with OPTIONS first. That question gets the same headers, without which the
    // straight way would be refused.
    for (const what of ["Origin", "Headers"])
      response.setHeader(`Access-Control-Allow-${what}`, "*");
    response.setHeader("Content-Type", "application/proto");
    // The end of a request comes only once its body is read, so resume reads it away before the
    // answer goes out.
    request.resume().once("end", () => response.end(request.url?.includes(sha) ? FILE : ANSWER));
  });
  // Port 0 lets the system choose a free one, which is known only after listening has begun.
  await once(server.listen(0, "127.0.0.1"), "listening");
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  const data = mkdtempSync(join(tmpdir(), "quarn-road-"));
  const settings = { hosting: false, server: address, token: "bench" };
  writeFileSync(join(data, "config.json"), JSON.stringify(settings));
  const application = await openApplication({ data });
  try {
    const { window } = application;
    await reachAll(window);
    const [through = 0, straight = 0] = await compare(
      400,
      () => read(window, `api://quarn${CALL}`, "POST"),
      () => read(window, address + CALL, "POST"),
    );
    const [cached = 0, sent = 0] = await compare(
      20,
      () => read(window, `api://quarn/blobs/${sha}`, "GET"),
      () => read(window, `${address}/${sha}`, "GET"),
    );
    // Calls are compared by time, the file by speed, so its ratio is turned round: 20 ms straight
    // and 25 ms cached give 0.8, below the 0.9 asked for.
    return [
      {
        what: "small call, beside one sent straight",
        is: through / straight,
        unit: "×",
        atMost: 1.5,
        why: "every click goes this way",
      },
      {
        what: "speed of a cached 20 MB file, beside one sent straight",
        is: sent / cached,
        unit: "×",
        atLeast: 0.9,
        why: "nothing but the disk should hold up a large part",
      },
    ];
  } finally {
    await application.close();
    server.close();
    // close takes no new connections but lets busy ones go on; this ends those as well.
    server.closeAllConnections();
    rmSync(data, { recursive: true, force: true });
  }
}
