/*
 * Runs real quarns and calls them as another computer would, through an address that plays this
 * computer's on a network. The first test follows one quarn from unreachable, through invitation,
 * joining and a restart, to unreachable again, so its steps depend on their order. The second puts
 * a relaying server between a computer and its quarn and checks that the proof of identity fails
 * there. Both start their quarns through one helper, which also closes them when the test ends.
 */
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { expect, onTestFinished, test, vi } from "vitest";
import { isQuarnOf } from "../../shell/server/known-quarn";
import { call as callAt } from "../connection";
import { host } from "../host";
import { testFolder } from "../test-quarn";
import { networkOf } from "./network";
import { playedNetwork } from "./played-network";
import { search } from "./search";

// Vitest hoists this above the imports, so a module loaded here that imports electron gets an
// empty object.
vi.mock("electron", () => ({}));

/**
 * Made from the process id: 70000 gives 127.2.17.112.
 */
const NETWORK = playedNetwork();

async function running(folder: string) {
  const { quarn, address, close: end } = await host(folder, { secret: "driver" });
  // The first test closes its quarn itself, so the call at the end of the test must not end it
  // twice.
  const close = () => quarn.isClosed || end();
  onTestFinished(() => void close());
  // The doors to the network listen on the same port as the quarn itself, so only the host
  // differs.
  const outside = address.replace("127.0.0.1", NETWORK);
  // Starting the quarn writes this file, so it can be read only after host.
  const own = readFileSync(join(folder, "app.token"), "utf8");
  const call = <T>(server: string, token: string, method: string, request = {}) =>
    callAt<T>(method, request, { server, token });
  // A connection that fails becomes "nobody", which tells a closed door from one that answers with
  // a refusal.
  const status = (path: string, init?: RequestInit) =>
    fetch(outside + path, init).then(
      (answer) => answer.status,
      () => "nobody",
    );
  /** What a search tells of it: quarns of other programs on this computer may answer too. */
  const found = async () => (await search([NETWORK])).filter(({ id }) => id === quarn.identity.id);
  return { quarn, address, outside, own, call, status, found, close };
}

test.runIf(process.platform === "linux")(
  "the network reaches a quarn from the first invitation on, and only with a token or its code",
  async () => {
    // Read anew whenever the quarn settles its network, so it has to be set before the first
    // invitation.
    vi.stubEnv("QUARN_SIMULATION_NETWORK", NETWORK);
    onTestFinished(() => void vi.unstubAllEnvs());
    const folder = testFolder();
    const { quarn, address, outside, own, call, status, found, close } = await running(folder);
    expect([await status("/quarn"), await found()]).toEqual(["nobody", []]);

    type Made = { code: string; addresses: string[] };
    const { code, addresses } = await call<Made>(address, own, "PairService/MakeCode");
    expect(addresses).toEqual([outside]);
    // MakeCode waits for the doors, but not until the socket that hears searches is bound, so the
    // first search may find nothing.
    await vi.waitFor(async () =>
      expect(await found()).toMatchObject([{ name: quarn.identity.name }]),
    );
    // The secret given to host is no token of a joined computer, so the door refuses it before the
    // request gets inside.
    const driver = { method: "POST", headers: { Authorization: "Bearer driver" } };
    // Joining needs no token, but this body exceeds 4096 bytes. It is refused by its declared
    // length, so the right code in it is not used up.
    const long = { method: "POST", body: JSON.stringify({ code, name: "a".repeat(5000) }) };
    expect([
      await status("/quarn"),
      await status("/simulation", driver),
      await status("/quarn.v1.PrinterService/ListPrinters", { method: "POST" }),
      await status("/quarn.v1.PairService/Join", long),
    ]).toEqual([401, 401, 401, 413]);

    const joining = { code, name: "Laptop" };
    const { token } = await call<{ token: string }>(outside, "", "PairService/Join", joining);
    const again = call(outside, "", "PairService/Join", joining);
    await expect(again).rejects.toThrow("There is no open code");
    const seen = await call(address, own, "PairService/CheckCode", { code });
    expect(seen).toEqual({ gone: true, joinedBy: "Laptop" });

    // It goes on over a restart, until no other computer may call.
    close();
    // The joined computer is in the records, so the quarn opens its doors without a new
    // invitation. Nothing waits for that opening, hence the retries.
    const next = await running(folder);
    await vi.waitFor(() => next.call(next.outside, token, "PrinterService/ListPrinters"));
    // The id of a joined computer is the hash of its token, which idOf works out from the header.
    next.quarn.access.forget(next.quarn.access.idOf(`Bearer ${token}`));
    expect(await networkOf(next.quarn).settle()).toEqual([]);
    expect(await next.status("/quarn")).toBe("nobody");
  },
);

test.runIf(process.platform === "linux")(
  "a quarn proves itself where it is, and a stranger who passes the question on is told no token",
  async () => {
    vi.stubEnv("QUARN_SIMULATION_NETWORK", NETWORK);
    onTestFinished(() => void vi.unstubAllEnvs());
    const { quarn, outside } = await running(testFolder());
    const token = quarn.access.join(quarn.access.makeCode().code, "Laptop");
    // Joining directly on access opens no door, unlike MakeCode, so the network is settled by
    // hand.
    await networkOf(quarn).settle();
    expect(await isQuarnOf(token, outside)).toBe(true);
    expect(await isQuarnOf("another", outside)).toBe(false);

    const heard: string[] = [];
    let claimed: string | undefined;
    const stranger = createServer(async (request, response) => {
      const asked = await text(request);
      heard.push(JSON.stringify(request.headers) + asked);
      const { address } = JSON.parse(asked);
      // With claimed undefined the stranger's own address goes on, and the quarn refuses to prove
      // itself there. With the quarn's address it does answer, but the proof covers that address
      // and not the one that was asked.
      const answer = await fetch(outside + request.url, {
        method: "POST",
        headers: { "Content-Type": "application/json" },
        body: JSON.stringify({ ...JSON.parse(asked), address: claimed ?? address }),
      });
      response.writeHead(answer.status).end(await answer.text());
    });
    await once(stranger.listen(0, "127.0.0.1"), "listening");
    onTestFinished(() => void stranger.close());
    const there = `http://127.0.0.1:${(stranger.address() as AddressInfo).port}`;
    for (claimed of [undefined, outside]) expect(await isQuarnOf(token, there)).toBe(false);
    // Shows that the stranger was asked both times, without which the next check would hold for an
    // empty list.
    expect(heard).toHaveLength(2);
    expect(heard.join()).not.toContain(token);
  },
);
