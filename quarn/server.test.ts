/*
 * Starts a whole server for each case and talks to it over HTTP, as the app and other computers
 * do. `running` gives back helpers that share one address: `ask` sends plain requests, `call`
 * sends JSON to a service method, and `drive` steers the simulation. The first two use the
 * server's own token unless told otherwise, while `drive` sends the word "driver", so it works
 * only where that is the secret.
 */
import { createHash } from "node:crypto";
import { readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { host } from "./host";
import { testFolder } from "./test-quarn";

async function running(secret = "driver") {
  const folder = testFolder();
  // Port 0 lets the system choose a free one, so servers of several tests do not collide.
  const { address, close } = await host(folder, { ports: [0], secret });
  onTestFinished(close);
  // Read after `host` has started, which is when the token file is there.
  const own = readFileSync(join(folder, "app.token"), "utf8");
  const ask = (path: string, { token = own, ...init }: RequestInit & { token?: string } = {}) =>
    fetch(address + path, { ...init, headers: { Authorization: `Bearer ${token}` } });
  const call = async (
    method: string,
    request: object = {},
    token = own,
  ): Promise<Record<string, unknown>> => {
    const answer = await fetch(`${address}/quarn.v1.${method}`, {
      method: "POST",
      headers: { "Content-Type": "application/json", Authorization: `Bearer ${token}` },
      body: JSON.stringify(request),
    });
    // The HTTP status is put beside the fields of the body, so one comparison covers both. A body
    // that is not JSON makes the call reject.
    return { status: answer.status, ...((await answer.json()) as object) };
  };
  const drive = async (command: object) => {
    const init = { method: "POST", body: JSON.stringify(command), token: "driver" };
    return (await ask("/simulation", init)).json();
  };
  return { folder, ask, call, drive };
}

test("another computer joins with a code, once, and after five wrong tries not at all", async () => {
  const { folder, call } = await running();
  // The mask removes the bits for the file type and leaves the permissions: the owner may read and
  // write, others nothing.
  expect(statSync(join(folder, "app.token")).mode & 0o777).toBe(0o600);
  expect(await call("PairService/About", {}, "wrong")).toMatchObject({ code: "unauthenticated" });

  const { code } = await call("PairService/MakeCode");
  // The empty token stands for a computer that has none yet; the code alone lets it in.
  const { token } = await call("PairService/Join", { code, name: "Laptop" }, "");
  expect(await call("PrinterService/ListPrinters", {}, String(token))).toMatchObject({
    status: 200,
  });
  expect(await call("PairService/Join", { code }, "")).toMatchObject({ code: "permission_denied" });

  const { code: next } = await call("PairService/MakeCode");
  // The wrong tries use up the new code, though it was never used itself: the right one is refused
  // afterwards.
  for (let tries = 0; tries < 5; tries++) await call("PairService/Join", { code: "none" }, "");
  expect(await call("PairService/Join", { code: next }, "")).toMatchObject({
    code: "permission_denied",
  });
});

test("a file is kept under its own hash only", async () => {
  const { ask } = await running();
  const body = "solid part";
  const hash = createHash("sha256").update(body).digest("hex");
  // Differs from the true hash in its first digit only: "7f…" becomes "0f…", and "0f…" becomes
  // "1f…".
  const other = hash.replace(/^./, (first) => (first === "0" ? "1" : "0"));
  const put = (name: string) => ask(`/blobs/${name}?kind=part&name=a.stl`, { method: "PUT", body });
  expect((await put(other)).status).toBe(400);
  // The refused upload must leave nothing behind under the wrong name.
  expect((await ask(`/blobs/${other}`)).status).toBe(404);
  expect((await put(hash)).status).toBe(200);
  expect(await (await ask(`/blobs/${hash}`)).text()).toBe(body);
  expect((await ask(`/blobs/${hash}`, { token: "wrong" })).status).toBe(401);
  expect((await ask("/blobs/../app.token")).status).toBe(404);
});

test("whoever drives the simulation lets calls go wrong and sees what was asked", async () => {
  const { call, drive } = await running();
  const method = "PairService.About";
  // The three orders wait in line, and each is used up by one call, so the calls below must come
  // in the same order.
  await drive({ next: { method, refuse: { code: "aborted", message: "changed since" } } });
  await drive({ next: { method, answer: { status: 502, type: "text/html", body: "{}" } } });
  await drive({ next: { method, drop: true } });
  expect(await call("PairService/About")).toMatchObject({ code: "aborted", status: 409 });
  // The body "{}" adds no fields, so the status is all that is left.
  expect(await call("PairService/About")).toEqual({ status: 502 });
  await expect(call("PairService/About")).rejects.toThrow("fetch failed");
  expect(await call("PairService/About")).toMatchObject({ status: 200 });
  // All four calls are listed, also those that were refused, answered falsely or dropped.
  expect(await drive({ calls: method })).toEqual({
    calls: Array(4).fill({ at: expect.any(Number), request: {} }),
  });
  expect(await drive({ speed: 20, sped: 20 })).toEqual({
    error: expect.stringContaining('There is no command "sped"'),
  });
});

test("only the secret drives the simulation, and without one nobody does", async () => {
  const statusOf = async (secret: string, token?: string) => {
    const { ask } = await running(secret);
    // Without a token the key is left out, so `ask` falls back to the server's own. An empty
    // string is passed on as it is.
    const init = { method: "POST", body: "{}", ...(token !== undefined && { token }) };
    return (await ask("/simulation", init)).status;
  };
  expect(await statusOf("driver", "driver")).toBe(200);
  expect(await statusOf("driver")).toBe(401);
  expect(await statusOf("")).toBe(404);
  // An empty token does not count as equal to an empty secret.
  expect(await statusOf("", "")).toBe(401);
});
