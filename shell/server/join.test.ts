/*
 * Pairs with a small HTTP server on this computer that answers as each test sets it and notes what
 * it was asked. A fresh one starts before every test on a port of its own, so answers and notes do
 * not carry over.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { joinQuarn, reachProblem, sentence } from "./join";

vi.mock("electron", () => ({ net: { isOnline: () => true } }));

/** What the quarn answers to the pairing, and then to the token. */
let joining: [status: number, body: string];
/**
 * The status for any call other than Join.
 */
let listing: number;
/**
 * Path, authorization header and parsed body of each request, in order of arrival.
 */
let asked: unknown[];
let quarn: Server;
let address: string;

beforeEach(async () => {
  joining = [200, '{"token":"t1"}'];
  listing = 200;
  asked = [];
  quarn = createServer(async (request, response) => {
    let body = "";
    for await (const chunk of request) body += chunk;
    asked.push([request.url, request.headers.authorization, JSON.parse(body)]);
    const [status, text] = request.url?.endsWith("/Join") ? joining : [listing, "{}"];
    response.writeHead(status).end(text);
  });
  // Port 0 has the system pick a free one, which is read back below.
  await new Promise<void>((ready) => quarn.listen(0, "127.0.0.1", ready));
  address = `127.0.0.1:${(quarn.address() as AddressInfo).port}`;
});
afterEach(() => {
  // Connections that fetch keeps alive are cut, so that none outlives its test.
  quarn.closeAllConnections();
  quarn.close();
});

// The dash is gone from the code that is sent, and only the second call carries the token.
test("a code gives a token, which is tried at once", async () => {
  const answer = await joinQuarn(address, "123-456", "desk");
  expect(answer).toEqual({ server: `http://${address}`, token: "t1" });
  expect(asked).toEqual([
    ["/quarn.v1.PairService/Join", undefined, { code: "123456", name: "desk" }],
    ["/quarn.v1.PrinterService/ListPrinters", "Bearer t1", {}],
  ]);
});

// Each row holds the end of the title, the answer to Join, the status for the token and how the
// sentence starts. A message of blanks counts as none, so " " with 500 falls back to the status.
test.each<[string, typeof joining, number, string]>([
  ["refuses", [403, '{"message":"that code has run out"}'], 200, "That code has run out."],
  [
    "is none",
    [404, "<html>"],
    200,
    "That address answered, but not as a quarn that can be joined.",
  ],
  ["is broken", [500, '{"message":" "}'], 200, "The quarn answered 500."],
  ["gives no token", [200, "{}"], 200, "That address answered, but it did not give a token."],
  ["forgets", joinedWith("t"), 401, "The quarn made a token and then did not take it."],
  ["stumbles", joinedWith("t"), 500, "The quarn answered 500."],
])("a quarn that %s is told in a sentence", async (_what, first, second, problem) => {
  joining = first;
  listing = second;
  const answer = await joinQuarn(address, "123456", "desk");
  // Only the start is compared, as some of the sentences go on with a question.
  expect("problem" in answer && answer.problem.startsWith(problem)).toBe(true);
});

function joinedWith(token: string): typeof joining {
  return [200, JSON.stringify({ token })];
}

test("nobody there is told with the reason", async () => {
  // Once the server is closed, its port refuses connections.
  await new Promise((closed) => quarn.close(closed));
  const problem = `No quarn answered at http://${address}: nothing is listening there.`;
  expect(await joinQuarn(address, "123456", "desk")).toEqual({ problem });
  // This is the name of the error with which AbortSignal.timeout ends a fetch.
  const late = new DOMException("", "TimeoutError");
  expect(reachProblem("http://a", late)).toBe("No quarn answered at http://a: it did not answer.");
  expect(reachProblem("http://a", new Error("odd"))).toBe("No quarn answered at http://a.");
});

test("a typed mistake is told without asking anybody", async () => {
  expect(await joinQuarn("ftp://a", "123456", "")).toEqual({
    problem: "That is not an address of a quarn. It looks like 192.168.1.20:7850.",
  });
  expect(await joinQuarn(address, "12345", "")).toEqual({ problem: "The code is six digits." });
  // Both mistakes were found before any request was made.
  expect(asked).toEqual([]);
  expect(sentence(" try again! ")).toBe("Try again!");
});
