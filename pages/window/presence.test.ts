// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { NotificationService } from "../../protocol";
import { serve } from "../server/fake-server";
import { attend } from "./presence";

test("the server is told of somebody at the window, until nothing is touched for long", async () => {
  vi.useFakeTimers();
  const told = vi.fn(() => ({}));
  serve((router) => router.rpc(NotificationService.method.attend, told));
  const focused = vi.spyOn(document, "hasFocus").mockReturnValue(true);
  const stop = attend();
  await vi.advanceTimersByTimeAsync(300_000);
  // Reports go out at 0, 30, 60 and 90 s. At 120 s the idle limit is reached, so that one is left
  // out.
  expect(told).toHaveBeenCalledTimes(4);
  document.body.dispatchEvent(new Event("wheel", { bubbles: true }));
  await vi.advanceTimersByTimeAsync(30_000);
  expect(told).toHaveBeenCalledTimes(5);
  // Whoever sets the clock back is not there for longer because of it.
  vi.setSystemTime(Date.now() - 3_600_000);
  // The wheel turned at 300 s, so only the reports at 360 and 390 s are added.
  await vi.advanceTimersByTimeAsync(300_000);
  expect(told).toHaveBeenCalledTimes(7);
  document.body.dispatchEvent(new Event("wheel", { bubbles: true }));
  focused.mockReturnValue(false);
  await vi.advanceTimersByTimeAsync(30_000);
  focused.mockReturnValue(true);
  // Focus is back and the last touch is recent, so only the stopped timer keeps the count at 7.
  stop();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(told).toHaveBeenCalledTimes(7);
  vi.useRealTimers();
});
