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

test("a bed that is left while it is read asks nothing of the one after it", async () => {
  const failures = vi.fn();
  process.on("unhandledRejection", failures);
  onTestFinished(() => void process.off("unhandledRejection", failures));
  let answer = () => {};
  const load = vi.fn(() => new Promise<void>((done) => (answer = done)));
  let shown = $state.raw<object | undefined>({
    id: "b",
    plates: [],
    load,
    readVersions: () => true,
  });
  const end = $effect.root(() => readAgain(() => shown as BedDocument | undefined));
  onTestFinished(end);
  flushSync();
  await vi.waitFor(() => expect(load).toHaveBeenCalled());
  shown = undefined;
  flushSync();
  answer();
  await new Promise((done) => setTimeout(done));
  expect(failures).not.toHaveBeenCalled();
});
