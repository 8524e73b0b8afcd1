// @vitest-environment jsdom
import { flushSync } from "svelte";
import { expect, onTestFinished, test, vi } from "vitest";
import type { BedDocument } from "../editor/document/bed-document.svelte";
import { readAgain } from "./read-again.svelte";

test("a bed that could not be read is read again until it was, and so are its versions", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const document = {
    id: "b",
    plates: [],
    error: "",
    load: vi.fn(async () => {
      document.error = document.load.mock.calls.length < 3 ? "the connection dropped" : "";
    }),
    readVersions: vi.fn(async () => document.readVersions.mock.calls.length === 2),
  };
  const end = $effect.root(() => readAgain(() => document as unknown as BedDocument));
  onTestFinished(end);
  flushSync();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(document.load).toHaveBeenCalledTimes(3);
  expect(document.readVersions).toHaveBeenCalledTimes(2);
});
