// @vitest-environment jsdom
import { Code, ConnectError } from "@connectrpc/connect";
import { beforeEach, expect, test, vi } from "vitest";
import { PrinterService } from "../../../protocol";
import { serve } from "../../server/fake-server";
import { live } from "../../server/live.svelte";
import { ControlCheck } from "./control-check.svelte";

const track = vi.fn();
/**
 * The answers below read this one object at the moment of each call, so a test changes what the
 * printer does by assigning to it, even while a check is running.
 */
const printer = { online: true, lanOnly: true, controlAllowed: true, refusal: "", heard: true };

beforeEach(() => {
  vi.stubGlobal("quarn", { track });
  track.mockReset();
  Object.assign(printer, { online: true, lanOnly: true, controlAllowed: true, refusal: "" });
  vi.spyOn(live, "printer").mockImplementation(() => printer as never);
  serve((router) =>
    router.service(PrinterService, {
      findPrinters() {
        // The check swallows this error and goes on to ask the printer itself.
        if (!printer.heard) throw new ConnectError("not listening", Code.Internal);
        return { printers: [{ serial: "01P", lanOnly: printer.lanOnly }] };
      },
      checkControl() {
        // Unlike a failed search, this ends the check as "failed", with the text as its detail.
        if (printer.refusal) throw new ConnectError(printer.refusal, Code.FailedPrecondition);
        return { printer: { controlAllowed: printer.controlAllowed } };
      },
    }),
  );
});

test("a printer is asked once it is there, and each answer is told", async () => {
  const check = new ControlCheck();
  // Changes add up from one call to the next: once `controlAllowed` is false it stays so, which is
  // why the fourth answer is "refuses".
  const outcome = async (changed: Partial<typeof printer>) => {
    Object.assign(printer, changed);
    await check.ask("01P", "Birch");
    return check.state;
  };
  expect([
    await outcome({}),
    await outcome({ controlAllowed: false }),
    await outcome({ lanOnly: false }),
    // Whoever cannot look for printers can still ask this one.
    await outcome({ heard: false }),
    await outcome({ refusal: "The printer hung up" }),
  ]).toEqual(["takes", "refuses", "lan-off", "refuses", "failed"]);
  expect(check.detail).toBe("The printer hung up");
  // Five checks but four results: the one that ended as "lan-off" returned before the printer was
  // asked.
  expect(track.mock.calls.map(([, { result }]) => result)).toEqual([
    "takes_commands",
    "refused",
    "refused",
    "failed",
  ]);
});

test("one that does not come is given up, and nobody is asked for a step that is gone", async () => {
  // The deadline is read from `Date.now()`, which the fake timers move along with the timeouts.
  vi.useFakeTimers();
  try {
    printer.online = false;
    const check = new ControlCheck();
    // Not awaited, because the promise settles only when the fake clock is moved on below.
    void check.ask("01P", "Birch");
    await vi.advanceTimersByTimeAsync(44_000);
    expect(check.state).toBe("waiting");
    // The printer is looked for each second until 45 s have passed, so 44 s is still waiting and
    // 46 s is past the end.
    await vi.advanceTimersByTimeAsync(2000);
    expect([check.state, check.detail]).toEqual([
      "failed",
      "quarn cannot reach Birch yet. Is it on?",
    ]);

    void check.ask("01P", "Birch");
    // The wait looks at the stop before it looks at the printer, so coming online afterwards no
    // longer leads to a question.
    check.stop();
    printer.online = true;
    await vi.advanceTimersByTimeAsync(60_000);
    expect(track).not.toHaveBeenCalled();
  } finally {
    vi.useRealTimers();
  }
});
