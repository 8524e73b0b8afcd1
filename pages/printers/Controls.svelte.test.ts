// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { flushSync, mount, unmount } from "svelte";
import { expect, test, vi } from "vitest";
import { PrintAction, PrinterSchema, PrinterService, PrinterStatus } from "../../protocol";
import { serve } from "../server/fake-server";
import Controls from "./Controls.svelte";

/**
 * Each call builds a new message, so two with the same job id are different objects with the same
 * content.
 */
const alder = (jobId: string) =>
  create(PrinterSchema, { id: "alder", name: "Alder", current: { jobId } });

/**
 * Takes the last button with these words, because an open question has a "Stop" of its own that
 * must win over the one that opened it. A button that is not found is passed over silently, so
 * only the later expectations notice. The flush brings the page up to date before the next line
 * looks at it.
 */
const press = (words: string) => {
  const buttons = [...document.querySelectorAll("button")];
  buttons.findLast((button) => button.textContent.trim() === words)?.click();
  flushSync();
};
const question = () => document.querySelector("[role=dialog]");

test("the question whether to stop a print goes with that print, and only that is stopped", async () => {
  vi.stubGlobal("quarn", { track: () => {} });
  const stopped: string[] = [];
  serve((router) =>
    router.service(PrinterService, {
      controlPrint({ jobId }) {
        stopped.push(jobId);
        return {};
      },
    }),
  );
  const props = $state({ p: alder("hooks") });
  const controls = mount(Controls, { target: document.body, props });
  press("Stop");
  // More of the same print is no news.
  props.p = alder("hooks");
  flushSync();
  expect(question()).not.toBeNull();
  props.p = alder("gears");
  flushSync();
  expect(question()).toBeNull();
  // The first press opens the question for "gears" and the second answers it. The exact list below
  // also proves that "hooks" was never stopped.
  press("Stop");
  press("Stop");
  await vi.waitFor(() => expect(stopped).toEqual(["gears"]));
  unmount(controls);
});

test("the second press of a slow double click does not take the first one back", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("quarn", { track: () => {} });
  const asked: PrintAction[] = [];
  const props = $state({ p: { ...alder("hooks"), controlAllowed: true } });
  serve((router) =>
    router.service(PrinterService, {
      controlPrint({ action }) {
        asked.push(action);
        // The printer is paused before the answer goes out, so the next round finds a button that
        // says "Resume".
        props.p = { ...props.p, status: PrinterStatus.PAUSED };
        return {};
      },
    }),
  );
  const controls = mount(Controls, { target: document.body, props });
  // The presses fall at 0, 450 and 550 ms. Of the two on "Resume" exactly one may reach the
  // server.
  for (const [words, after] of [
    ["Pause", 450],
    ["Resume", 100],
    ["Resume", 0],
  ] as const) {
    press(words);
    await vi.advanceTimersByTimeAsync(after);
  }
  expect(asked).toEqual([PrintAction.PAUSE, PrintAction.RESUME]);
  unmount(controls);
  vi.useRealTimers();
});
