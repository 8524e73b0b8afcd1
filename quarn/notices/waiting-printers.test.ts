/*
 * Plays what can befall a print, at the printer, by a person or to its bed, and checks the notices
 * that come of it. `printing` sets up a shop with one print under way and gives named deeds, an
 * `answer`, and two readers: `state` for printer and jobs, `told` for notices. The tests are
 * tables of deeds and expected texts, and each case starts from a shop of its own, since deeds and
 * answers leave it changed.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test, vi } from "vitest";
import {
  type Bed,
  BedSchema,
  BedService,
  JobState,
  NotificationService,
  PrintAction,
  PrinterService,
  PrinterStatus,
  QueueService,
  SliceSchema,
  SliceSettingsSchema,
  SliceState,
} from "../../protocol";
import { printerOf } from "../printers/adding";
import { printers as printersFeature } from "../printers/feature";
import { SHOP } from "../printers/seed";
import { queue as queueFeature } from "../queue/feature";
import { fakeClock, testQuarn } from "../test-quarn";
import { expireOld } from "./notifications";

fakeClock();

const HOUR = 3_600_000;
const RUN_OUT = { code: "HMS_0700_2000_0002_0001", message: "AMS slot 1 has run out." };

/** A printer that prints hooks for an hour, and what can befall it. */
async function printing() {
  const { quarn, client } = await testQuarn();
  const machine = SHOP.find(({ name }) => name === "Rowan") as (typeof SHOP)[number];
  const { id } = machine;
  quarn.printers.put(
    printerOf(quarn, quarn.machines.put({ ...machine, knownCode: machine.accessCode })),
  );
  const summary = { model: "A1", material: "PLA", estimateSeconds: 3600 };
  quarn.beds.put(
    create(BedSchema, {
      ...{ id: "hooks", groupId: "hooks", title: "Hooks", target: { any: true }, settings: {} },
      sliceId: "slice",
      ...{ sliceState: SliceState.READY, summary, variants: [{ model: "A1", summary }] },
      items: [{ id: "hook", name: "Hook", mesh: { x: 20, y: 20, z: 30 } }],
    }),
  );
  await client(QueueService).enqueue({ bedIds: ["hooks"] });
  // At this speed a second of timers is worth an hour, which gets the job started without a long
  // wait. It goes back to 1 so that the print, estimated at an hour, is still under way when the
  // deeds begin.
  quarn.clock.speed = 3600;
  await vi.advanceTimersByTimeAsync(1500);
  quarn.clock.speed = 1;
  const printers = client(PrinterService);
  const notices = client(NotificationService);
  // Sets what the printer reports, past the services, so it stands for what happens at the
  // machine. The deeds that go through `printers` are a person's doing here, and the two must lead
  // to different notices.
  const set = (fields: object) => printersFeature.controls?.(quarn).printer?.(id, { set: fields });
  // Reads the bed anew on each call, so that a second save carries the version that the first one
  // left. Group and version go with the set as well as with the bed.
  const save = (edit: Partial<Bed>) => {
    const { groupId, version, ...bed } = quarn.beds.get("hooks") as Bed;
    const beds = [{ groupId, version, ...bed, ...edit }];
    return client(BedService).saveSets({ sets: [{ groupId, version, beds }] });
  };
  const end = (state: string, failure = "") =>
    queueFeature.controls?.(quarn).job?.(quarn.jobs.list()[0]?.id, { set: { state, failure } });
  const deeds = {
    "runs out": () => set({ status: "PRINTER_STATUS_PAUSED", errors: [RUN_OUT] }),
    fails: () => end("JOB_STATE_FAILED", "The nozzle clogged"),
    "is done": () => {
      // Three seconds at this speed are some three hours, well past the estimate of one.
      quarn.clock.speed = 3600;
      return vi.advanceTimersByTimeAsync(3000);
    },
    "goes on at the printer": () => set({ status: "PRINTER_STATUS_PRINTING", errors: [] }),
    "is paused at the printer": () => set({ status: "PRINTER_STATUS_PAUSED" }),
    "is paused here": () => printers.controlPrint({ printerId: id, action: PrintAction.PAUSE }),
    "is stopped here": () => printers.controlPrint({ printerId: id, action: PrintAction.STOP }),
    "plate is cleared": () => printers.setPlateClear({ printerId: id, clear: true }),
    "plate is said to be full": () => printers.setPlateClear({ printerId: id, clear: false }),
    "printer is marked broken": () =>
      printers.setBroken({ printerId: id, broken: true, note: "The fan" }),
    "printer is marked mended": () => printers.setBroken({ printerId: id, broken: false }),
    "printer is taken out": () => printers.removePrinter({ id }),
    "bed is deleted": () => quarn.beds.delete("hooks"),
    "bed is sliced as it was": () => {
      // Both slices have the same summary, so the bed gets another slice id while what would be
      // printed stays the same.
      for (const id of ["slice", "again"]) quarn.slices.put(create(SliceSchema, { id, summary }));
      const bed = quarn.beds.get("hooks") as Bed;
      quarn.beds.put({ ...bed, stale: false, sliceId: "again" });
    },
    "bed is renamed": () => save({ name: "Coat hooks" }),
    "bed is changed": () => save({ settings: create(SliceSettingsSchema, { walls: 4 }) }),
    "two days pass": () => {
      // 48 hours is twice what a question may wait. Setting the time fires no timers, hence the
      // direct call to `expireOld`.
      vi.setSystemTime(Date.now() + 48 * HOUR);
      expireOld(quarn);
    },
  };
  const answer = async (choice: string) => {
    // The first in the list is the open question, if there is one, because `listed` ranks those
    // before all else.
    const [asked] = (await notices.listNotifications({})).notifications;
    await notices.answerNotification({ id: asked?.id ?? "", choice, device: "Attic" });
  };
  // Sums up the shop in one line: printer status, plate, "fault" if there are errors, then the
  // jobs. A paused printer with a fault and its one job reads "PAUSED full fault PRINTING".
  const state = () => {
    const { status = 0, plateClear, errors } = quarn.printers.get(id) ?? {};
    const jobs = quarn.jobs
      .list()
      .map(({ state, failure }) =>
        state === JobState.FAILED ? `FAILED (${failure})` : JobState[state],
      );
    const plate = plateClear ? "clear" : "full";
    return [PrinterStatus[status], plate, ...(errors?.length ? ["fault"] : []), ...jobs].join(" ");
  };
  const told = async () =>
    (await notices.listNotifications({})).notifications.map(
      ({ state, kind, title, body }) => `${state} ${kind}: ${title}: ${body}`,
    );
  return { quarn, deeds, answer, state, told, notices };
}

type Deed = keyof Awaited<ReturnType<typeof printing>>["deeds"];

// Each row gives a deed, the exact notice, and for each answer offered the `state` it leads to.
// Where "again" is chosen, a second job, QUEUED, follows the failed one; with "runs out" the fault
// becomes the reason of that failure. "again" leaves the plate full, while both "handled" answers
// clear it.
test.each<[happens: Deed, notice: string, answers: Record<string, string>]>([
  [
    "runs out",
    "open question: Rowan paused Hooks: AMS slot 1 has run out. Once you resume it, it goes on where it stopped.",
    {
      resume: "PRINTING full PRINTING",
      stop: "FAILED full CANCELED",
      again: "FAILED full FAILED (AMS slot 1 has run out.) QUEUED",
    },
  ],
  [
    "fails",
    "open question: Rowan failed to print Hooks: The nozzle clogged. Clear its plate for the next print.",
    {
      handled: "FAILED clear FAILED (The nozzle clogged)",
      "handled-again": "FAILED clear FAILED (The nozzle clogged) QUEUED",
      again: "FAILED full FAILED (The nozzle clogged) QUEUED",
    },
  ],
  [
    "is done",
    "open question: Rowan has printed Hooks: Its plate waits to be cleared for the next print.",
    { handled: "FINISHED clear SUCCEEDED" },
  ],
])("a print that %s asks, and each answer does what it says", async (happens, notice, answers) => {
  // A new shop for each choice, since the first answer closes the question.
  for (const [choice, after] of Object.entries(answers)) {
    const { deeds, answer, state, told, notices } = await printing();
    await deeds[happens]();
    // Any other question would have expired by now; these last as long as the printer waits, which
    // `expireOld` tells by their ids.
    await deeds["two days pass"]();
    expect(await told()).toEqual([notice]);
    const [asked] = (await notices.listNotifications({})).notifications;
    expect(asked?.choices.map(({ id }) => id).sort()).toEqual(Object.keys(answers).sort());
    await answer(choice);
    expect(state()).toBe(after);
    // `replace` changes the first "open", which is the state at the front; the rest of the text
    // must stay as it was.
    expect(await told()).toEqual([notice.replace("open", "answered")]);
  }
});

test("what was dealt with elsewhere closes its notice, and what a hand did tells nothing", async () => {
  // Deeds in order, then the state and kind of each notice, open ones first. An empty list means
  // that nothing was told at all, as when a person pauses the print. A cleared plate counts as the
  // answer "handled", and filling it again does not reopen the question.
  const cases: [Deed[], string[]][] = [
    [["runs out", "goes on at the printer"], ["withdrawn question"]],
    [["runs out", "is stopped here"], ["withdrawn question"]],
    [
      ["runs out", "goes on at the printer", "runs out"],
      ["open question", "withdrawn question"],
    ],
    [["fails", "plate is cleared", "plate is said to be full"], ["answered question"]],
    [["fails", "printer is marked broken"], ["open question"]],
    [["fails", "printer is marked broken", "printer is marked mended"], ["withdrawn question"]],
    [["is done"], ["open question"]],
    [["is done", "plate is cleared"], ["answered question"]],
    [["is done", "printer is taken out"], ["withdrawn question"]],
    [["is paused at the printer", "goes on at the printer"], []],
    [["is paused here", "is stopped here"], []],
  ];
  for (const [happens, notices] of cases) {
    const { deeds, told } = await printing();
    for (const deed of happens) await deeds[deed]();
    // The deeds stand on both sides so that a failure shows which case it was.
    expect([happens, (await told()).map((one) => one.split(":")[0])]).toEqual([happens, notices]);
  }
});

test("a notice says where printing again would print something else than it did", async () => {
  // True where the notice must warn that the bed was changed. The change counts before or after
  // the failure, but a new name does not, nor does a change that was sliced back to the same. A
  // print that is done offers no "again", so it has nothing to warn of.
  const cases: [Deed[], boolean][] = [
    [["bed is changed", "fails"], true],
    [["bed is changed", "runs out"], true],
    [["fails", "bed is changed"], true],
    [["fails", "bed is changed", "bed is sliced as it was"], false],
    [["bed is renamed", "fails", "bed is renamed"], false],
    [["bed is changed", "is done"], false],
  ];
  for (const [happens, isSaid] of cases) {
    const { deeds, told } = await printing();
    for (const deed of happens) await deeds[deed]();
    const [notice = ""] = await told();
    expect([happens, /Its bed was changed since/.test(notice)]).toEqual([happens, isSaid]);
  }
});

test("an answer that cannot be followed is refused, and the question stays", async () => {
  const { deeds, answer, state, told } = await printing();
  await deeds["runs out"]();
  // `printAgain` stops the print before `markFailed` can find that the bed is gone. The state
  // checked below therefore also shows that a refusal within `quarn.change` leaves the print as it
  // was.
  await deeds["bed is deleted"]();
  await expect(answer("again")).rejects.toThrow("Its bed is gone");
  expect(state()).toBe("PAUSED full fault PRINTING");
  expect((await told())[0]).toMatch("open question");
});
