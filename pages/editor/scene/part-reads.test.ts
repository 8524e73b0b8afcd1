// @vitest-environment jsdom
import { afterEach, expect, test, vi } from "vitest";
import { readAllOwed } from "../../server/slot.svelte";
import { partOf } from "../../view3d/part-cache";
import { readPart } from "./part-reads";

vi.mock("../../view3d/part-cache", () => ({ partOf: vi.fn() }));

afterEach(() => vi.useRealTimers());

test("a mesh is asked for as long as its part is shown", async () => {
  vi.useFakeTimers();
  const asked = vi.mocked(partOf).mockRejectedValue(new Error("connection refused"));
  let isShown = true;
  const missed = vi.fn();
  const read = readPart("a", () => isShown, missed);
  // Failures come at 0, 3 and 9 s, and `missed` is told from the third on, so five minutes go well
  // past it.
  await vi.advanceTimersByTimeAsync(5 * 60_000);
  expect(missed).toHaveBeenCalled();
  missed.mockClear();
  // The server is there again, without the file.
  readAllOwed();
  // No time passes here, only pending promises run, so the new failure comes from the call above
  // and not from a timer.
  await vi.advanceTimersByTimeAsync(0);
  expect(missed).toHaveBeenCalledOnce();
  const mesh = {} as Awaited<ReturnType<typeof partOf>>;
  // Good for one call: the read of "b" below is rejected again.
  asked.mockResolvedValueOnce(mesh);
  readAllOwed();
  expect(await read).toBe(mesh);

  const other = readPart("b", () => isShown);
  await vi.advanceTimersByTimeAsync(60_000);
  isShown = false;
  const times = asked.mock.calls.length;
  // Longer than the 15 s cap on a wait, so a further try would have shown in the count.
  await vi.advanceTimersByTimeAsync(60_000);
  expect([await other, asked.mock.calls.length]).toEqual([undefined, times]);
});
