// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { loadAhead } from "./load-ahead";

test("pages are loaded one after the other once nobody has used the window for two seconds", async () => {
  vi.useFakeTimers();
  const loaded: string[] = [];
  const page = (name: string) => ({
    load: async () => {
      loaded.push(name);
    },
  });
  loadAhead([page("queue"), page("history")]);
  await vi.advanceTimersByTimeAsync(1_500);
  dispatchEvent(new Event("keydown"));
  await vi.advanceTimersByTimeAsync(1_500);
  // 3,000 ms have gone by, but just 1,500 since the key, which started the wait of 2,000 anew.
  expect(loaded).toEqual([]);
  // Makes it 2,100 ms. The second page follows on a timer of 0 ms, without another idle wait.
  await vi.advanceTimersByTimeAsync(600);
  expect(loaded).toEqual(["queue", "history"]);
  vi.useRealTimers();
});
