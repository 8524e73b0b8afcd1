// @vitest-environment jsdom
import { flushSync } from "svelte";
import { afterEach, expect, test, vi } from "vitest";
import { HistoryService } from "../../protocol";
import { uidLetters } from "../../rules/uids";
import { serve } from "../server/fake-server";
import { markedUid, UidSearch } from "./uid-search.svelte";

let text = $state("");
let leave = () => {};
afterEach(() => leave());

test("an answer for an earlier text never replaces that of a later one", async () => {
  // Holds each request open under its letters, so the test decides the order of answers. Called
  // with an id it answers with one match, without one it fails the request.
  const answer = new Map<string, (uid?: string) => void>();
  serve(({ service }) =>
    service(HistoryService, {
      searchUids: ({ text }) =>
        new Promise((found, fail) =>
          answer.set(text, (uid) => (uid ? found({ matches: [{ uid }] }) : fail(new Error("no")))),
        ),
    }),
  );
  let search!: UidSearch;
  leave = $effect.root(() => {
    search = new UidSearch(() => text);
  });
  // Returns only when the request has reached the server, as there is no answer to call before
  // that. Two letters or fewer send none, so waiting for them would time out.
  const type = async (typed: string) => {
    text = typed;
    flushSync();
    const letters = uidLetters(typed);
    if (letters.length > 2) await vi.waitFor(() => expect(answer.has(letters)).toBe(true));
  };
  const shown = () => [search.letters, search.matches[0]?.uid];

  await type("a-b");
  expect(answer.size).toBe(0);
  await type("AB-1");
  await type("AB-12");
  answer.get("ab12")?.("ab-12z");
  await vi.waitFor(() => expect(shown()).toEqual(["ab12", "ab-12z"]));
  // This answer comes after "ab12" was asked for, so its letters no longer match the latest and it
  // is dropped.
  answer.get("ab1")?.("ab1xx");
  await type("ab123");
  answer.get("ab123")?.();
  // Nothing is meant to change after the failure, so there is no state to wait for; the pause
  // gives a wrong replacement time to appear.
  await new Promise((done) => setTimeout(done, 20));
  expect(shown()).toEqual(["ab12", "ab-12z"]);
  await type("ab");
  expect(search.matches).toEqual([]);
});

test("the letters found are marked in an id, wherever it holds them as they are", () => {
  // Only the first place found is marked: it starts at 1 and ends before 4, and the second "AB1"
  // belongs to the rest.
  expect(markedUid("xab1ab1", "ab1")).toEqual(["X", "AB1", "AB1"]);
  // The hyphen parts the letters, so "ab1" is not found and the whole id stands in the first
  // place.
  expect(markedUid("ab-1", "ab1")).toEqual(["AB-1", "", ""]);
});
