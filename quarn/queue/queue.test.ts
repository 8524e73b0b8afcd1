/*
 * Checks the print queue from end to end, from a bed that is enqueued to the job that waits,
 * starts, prints and ends. A test gets a quarn and its service clients from testQuarn, adds
 * printers out of the SHOP list and puts beds straight into the store. It then acts as the user
 * through the clients, or as the machine through the printer feature's controls, and advances the
 * faked clock so that the queue can work. Results are read from the store or from the services'
 * answers. Many tests run rounds over a table of cases, and those rounds share one quarn, so each
 * has to leave printers and queue fit for the next.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test, vi } from "vitest";
import {
  type Bed,
  BedSchema,
  BedService,
  BedState,
  BuildPlateSide,
  HistoryService,
  JobState,
  PrintAction,
  type Printer,
  PrinterService,
  PrinterStatus,
  QueueService,
  SliceSchema,
  SliceState,
  Topic,
  WatchService,
} from "../../protocol";
import { printerOf } from "../printers/adding";
import { printers as feature } from "../printers/feature";
import { ACCESS_CODE, SHOP } from "../printers/seed";
import type { Quarn } from "../quarn";
import { found } from "../refusals";
import { fakeClock, testQuarn } from "../test-quarn";
import { traysAfter, traysInUse } from "./used-trays";

// Stands before the tests because they move time with vi.advanceTimersByTimeAsync, which works on
// faked timers. A side effect is that an answer which depends on a timer does not come while a
// test merely awaits it.
fakeClock();

/**
 * In milliseconds, as Date.now() and the faked timers count.
 */
const HOUR = 3_600_000;
/**
 * Looks in the SHOP list and not in a quarn, so it also works for a printer that is not added yet
 * or is removed again. An unknown name gives an empty string instead of an error, so a misspelt
 * one shows up later, as a failed expectation.
 */
const idOf = (name: string) => SHOP.find((one) => one.name === name)?.id ?? "";

/** Printers of the shop by their names, added. */
function added(quarn: Quarn, ...names: string[]): void {
  // Filtering SHOP means that printers are added in the order of that list, whatever order the
  // names are given in, and that a name not in it is passed over silently. The machine is put
  // first because printerOf builds the printer from the stored machine.
  for (const machine of SHOP.filter(({ name }) => names.includes(name)))
    quarn.printers.put(
      printerOf(quarn, quarn.machines.put({ ...machine, knownCode: machine.accessCode })),
    );
}

/**
 * MessageInitShape allows a finished message as well as a plain object of fields. The finished
 * message is excluded, since these fields are spread into a larger literal in bedOf.
 */
type BedFields = Exclude<MessageInitShape<typeof BedSchema>, { $typeName: string }>;

/**
 * An hour of printing. With quarn.clock.speed at 3600 it is over within a few seconds of faked
 * time, which is what the tests that need finished prints count on.
 */
const SUMMARY = { material: "PLA", estimateSeconds: 3600 };

/** A bed of one part for any printer, sliced for those models. */
function bedOf(quarn: Quarn, more: BedFields, ...models: string[]) {
  // Without models both lists stay empty: the summary is then undefined, and spreading a length of
  // 0 below adds neither sliceState nor sliceId, so the bed counts as not sliced.
  const summaries = models.map((model) => ({ ...SUMMARY, model }));
  const variants = summaries.map((summary) => ({ model: summary.model, summary }));
  // Later spreads win, so a field in more replaces the default as a whole and is not merged with
  // it: a target of { model: "A1" } leaves no any: true behind. As the id is "bed" unless more
  // names another, calling this again is how the tests change a bed that is already in the queue.
  const bed = create(BedSchema, {
    ...{ id: "bed", groupId: "bed", title: "Hooks", target: { any: true } },
    ...{ items: [{ id: "part", name: "Hook", mesh: { x: 20, y: 20, z: 30 } }] },
    ...(models.length && { sliceState: SliceState.READY, sliceId: "slice" }),
    ...{ summary: summaries[0], variants },
    ...more,
  });
  return quarn.beds.put(bed);
}

test("a print goes to the printer that holds its colours, whether or not it is sliced yet", async () => {
  const { quarn, client } = await testQuarn();
  added(quarn, "Alder", "Cedar", "Rowan");
  const queue = client(QueueService);
  const basic = { filament: "Bambu PLA Basic" };
  const red = { color: "#C12E1F", colorCode: "10200" };
  const black = { color: "#000000", colorCode: "10101" };
  // An item without a colour takes that of the bed's settings. The fourth case therefore needs
  // gray and black in one printer and finds none, though Rowan has the gray and Cedar the black. A
  // colour on an item also counts when the bed accepts any filament, as the last case shows.
  const item = { id: "part", name: "Gear", mesh: { x: 20, y: 20, z: 30 } };
  // Alder has terracotta, which is near to red, and Rowan gray of no known code.
  const cases: [BedFields, string[]][] = [
    [{ settings: { ...basic, ...red } }, ["Cedar"]],
    [{ settings: basic, items: [{ ...item, ...black }] }, ["Cedar"]],
    [{ settings: { ...basic, color: "#8E9089" } }, ["Rowan"]],
    [{ settings: { ...basic, color: "#8E9089" }, items: [item, { ...item, ...black }] }, []],
    [{ settings: basic }, ["Alder", "Cedar", "Rowan"]],
    [{ settings: { ...basic, nozzle: 0.6 } }, []],
    [{ settings: { anyFilament: true }, items: [{ ...item, ...red }] }, ["Cedar"]],
  ];
  // The first round has a bed with no slice, the second one sliced for the models of these
  // printers. Both expect the same names, so the choice must not depend on slicing being done.
  for (const models of [[], ["A1", "X1C"]]) {
    for (const [more, names] of cases) {
      bedOf(quarn, more, ...models);
      await queue.enqueue({ bedIds: ["bed"] });
      const [job] = (await queue.listQueue({})).jobs;
      // If no job were listed this would be undefined, which does not equal [], so the cases that
      // expect no printer still prove that the job is in the queue.
      const lines = job?.lines.map(({ printerId }) => quarn.printers.get(printerId)?.name);
      expect(lines).toEqual(names);
      // The next round looks at the first job in the queue, so this one has to be gone by then.
      await queue.cancelJob({ jobId: job?.id });
    }
  }
});

test("a print that waits says what for", async () => {
  const { quarn, client } = await testQuarn();
  added(quarn, "Alder", "Birch", "Rowan");
  const [alder, birch, rowan] = ["Alder", "Birch", "Rowan"].map(idOf) as [string, string, string];
  const printers = client(PrinterService);
  const basic = { filament: "Bambu PLA Basic" };
  const yellow = { ...basic, color: "#FEC600", colorCode: "10402" };
  const red = { ...basic, color: "#C12E1F", colorCode: "10200" };
  const white = { ...basic, color: "#FFFFFF" };
  const smooth = { ...basic, plateType: "Smooth PEI Plate" };
  // The three printers end up in three situations: Rowan has a textured plate on it, Alder a cool
  // one, and Birch none that anybody told of. The cases with a plateType depend on that
  // difference.
  const { plate } = await printers.createBuildPlate({ type: "Textured PEI Plate", name: "C" });
  const { plate: other } = await printers.createBuildPlate({ type: "Cool Plate" });
  await printers.setBuildPlate({ printerId: rowan, buildPlateId: plate?.id });
  await printers.setBuildPlate({ printerId: alder, buildPlateId: other?.id });
  // Changes what the machine itself reports, such as being offline or having an error, as opposed
  // to what a person enters through the printer service.
  const set = (id: string, fields: object) =>
    feature.controls?.(quarn).printer?.(id, { set: fields });
  // Holds for all the cases below, which is why Alder is named in reasons but is not among the
  // expected printer ids.
  set(alder, { online: false });
  // A variant that could be sliced. One that could not has a sliceError in place of the summary,
  // and then printers of that model are ruled out even if they hold the filament.
  const on = (model: string) => ({ model, summary: { ...SUMMARY, model } });
  const sliceError = "Hook is in a corner that must stay clear";
  // Each case gives the bed, the reason expected, and the printers at which the print stands in
  // line. The subject of the sentence follows the target: any printer gives "No printer holds",
  // one gives "Rowan holds no", several give "None of its printers holds". A colour without a
  // known code is told by a plain word, so #123456 reads as blue. Where a printer can take the
  // print the reason is empty.
  const cases: [BedFields, string, string[]][] = [
    [{ settings: yellow }, "Alder holds its filament and is offline", []],
    [{ settings: red }, "No printer holds red PLA", []],
    [{ settings: { ...red, color: "#123456", colorCode: "" } }, "No printer holds blue PLA", []],
    [{ settings: red, target: { printerIds: [rowan] } }, "Rowan holds no red PLA", []],
    [
      { settings: red, target: { printerIds: [alder, rowan] } },
      "None of its printers holds red PLA",
      [],
    ],
    [{ settings: white, target: { model: "A1" } }, "Alder holds its filament and is offline", []],
    [{ settings: basic, target: { printerIds: [alder] } }, "Alder is offline", []],
    [
      { settings: smooth, target: { printerIds: [rowan] } },
      "Rowan has no Smooth PEI Plate on it",
      [],
    ],
    [{ settings: smooth, target: { model: "A1" } }, "No A1 has the Smooth PEI Plate on it", []],
    [
      {
        settings: { ...basic, color: "#0056B8" },
        variants: [on("A1"), { model: "P1S", sliceError }],
      },
      `Birch holds its filament and cannot print it: ${sliceError}`,
      [],
    ],
    // That it is offline as well would only have somebody turn it on.
    [
      { settings: yellow, variants: [{ model: "A1", sliceError }, on("P1S")] },
      `Alder holds its filament and cannot print it: ${sliceError}`,
      [],
    ],
    // Nobody has said what lies on Birch.
    [{ settings: smooth }, "", [birch]],
    [{ settings: { ...basic, plateType: "Textured PEI Plate" } }, "", [birch, rowan]],
  ];
  for (const [more, waiting, ids] of cases) {
    bedOf(quarn, more, "A1", "P1S");
    await client(QueueService).enqueue({ bedIds: ["bed"] });
    const [job] = quarn.jobs.list();
    // No time is advanced after enqueueing, so the reason and the lines have to be worked out as
    // part of that call and not on a later tick.
    expect([job?.waiting, job?.lines.map(({ printerId }) => printerId)]).toEqual([waiting, ids]);
    // Cancelling a print that still waits takes it out of quarn.jobs altogether. Otherwise the
    // first of the list would be the job of an earlier case.
    await client(QueueService).cancelJob({ jobId: job?.id });
  }
  // Whoever sets a code aside for it has to know whose that is.
  bedOf(quarn, { settings: basic }, "A1", "P1S");
  await client(QueueService).enqueue({ bedIds: ["bed"] });
  set(birch, { errors: [{ code: "0300_8004", message: "The nozzle is clogged." }] });
  await printers.setPlateClear({ printerId: rowan, clear: false });
  const clogged = "Birch reports: The nozzle is clogged.";
  const waiting = () => quarn.jobs.list()[0]?.waiting;
  // Each printer that could take the print adds its own reason, and the reasons are joined by a
  // dot. Alder adds none here although it is offline, since others are nearer to printing it.
  expect(waiting()).toBe(`${clogged} · Waits for a clear plate on Rowan`);
  await printers.setBroken({ printerId: rowan, broken: true, note: "The fan" });
  // A broken printer is not one to wait for, so the plate on Rowan drops out of the reason and the
  // error on Birch is left.
  expect(waiting()).toBe(clogged);
});

test("a print in any filament is made in what its printer holds", async () => {
  const { quarn, client } = await testQuarn();
  added(quarn, "Birch");
  const filaments = [{ material: "PLA", grams: 12 }];
  const summary = { ...SUMMARY, model: "P1S", filaments };
  // The slice was made for PLA, while Birch holds black PETG. The empty variants override those
  // that bedOf would make, which leaves this summary with its filament as the one to go by.
  bedOf(quarn, { settings: { anyFilament: true }, summary, variants: [] }, "P1S");
  const printerId = idOf("Birch");
  const birch = quarn.printers.get(printerId) as Printer;
  // Blanks the material of all trays in a copy. The untouched birch is kept so that putting it
  // back below fills the trays again.
  quarn.printers.put({ ...birch, trays: birch.trays.map((tray) => ({ ...tray, material: "" })) });
  await client(QueueService).enqueue({ bedIds: ["bed"] });
  await vi.advanceTimersByTimeAsync(1000);
  expect(quarn.jobs.list()[0]?.waiting).toBe("Birch holds no filament");
  quarn.printers.put(birch);
  await vi.advanceTimersByTimeAsync(1000);
  const held = { material: "PETG", color: "#000000" };
  // The job's own slice is rewritten to what is in the tray, both at its top and in its list of
  // filaments. toMatchObject wants arrays of equal length, so there must be exactly one filament.
  expect(quarn.jobs.list()[0]?.slice).toMatchObject({ ...held, filaments: [held] });
  const trays = () => quarn.printers.get(printerId)?.trays.map(({ active }) => active);
  expect(trays()).toEqual([true, false, false, false, false]);
  const other = { tray: 0, filamentId: "B-PLA-BASIC", color: "#000000" };
  // Awaited only after time has been advanced, because the answer needs the faked timers to run.
  // Telling what is in a tray during a print must not lose the mark that the print draws from it.
  const saying = client(PrinterService).setTray({ printerId, ...other });
  await vi.advanceTimersByTimeAsync(1000);
  await saying;
  expect(trays()).toEqual([true, false, false, false, false]);
});

test("a print in any colour takes the very filament of its bed, or else another of that material", async () => {
  const { quarn } = await testQuarn();
  added(quarn, "Alder");
  const alder = quarn.printers.get(idOf("Alder")) as Printer;
  // Calls traysInUse directly, without queue or job. The summary names a material and no colour,
  // so the bed's filament setting is what decides between several trays of PLA.
  const used = (filament: string) => {
    const summary = { ...SUMMARY, filaments: [{ material: "PLA", grams: 12 }] };
    const bed = bedOf(quarn, { settings: { filament }, summary });
    const trays = traysInUse(alder, bed, found(bed.summary, "the slice"));
    return trays.filter(({ active }) => active).map(({ filament, index }) => [filament, index]);
  };
  // The part after the @ does not keep the name from matching, so tray 3 with the very filament
  // wins over tray 0, which is PLA as well.
  expect(used("Bambu PLA Basic @BBL A1")).toEqual([["PLA Basic", 3]]);
  // Alder holds no silk, so another PLA has to do, and that is tray 0.
  expect(used("Bambu PLA Silk")).toEqual([["PLA Matte", 0]]);
});

test("a print takes its filament off the reel, and an empty one gives way to a new one", async () => {
  const { quarn } = await testQuarn();
  added(quarn, "Birch");
  const filaments = [{ material: "PETG", color: "#000000", grams: 500 }];
  const bed = bedOf(quarn, { summary: { ...SUMMARY, filaments } });
  let birch = quarn.printers.get(idOf("Birch")) as Printer;
  // Each result is put back into birch, so the three halves come off the same reel one after
  // another. A part of 0.5 of 500 grams is 250 grams.
  const left = [0.5, 0.5, 0.5].map((part) => {
    birch = { ...birch, trays: traysAfter(birch, bed, bed.summary, part) };
    return birch.trays.map(({ remainingPercent }) => remainingPercent).join(" ");
  });
  // The 250 grams come to 25 points: 39 falls to 14, and the next 25 go beyond what is left. The
  // missing 11 come off a new reel, so 100 - 11 gives 89 and not a negative number. The other
  // trays stay as they are, also the last one with its -1.
  expect(left).toEqual(["39 93 37 80 -1", "14 93 37 80 -1", "89 93 37 80 -1"]);
});

test("a printer is kept for the first in line while that is being sliced", async () => {
  const { quarn, client } = await testQuarn();
  added(quarn, "Alder", "Rowan");
  const isNext = { id: "next", title: "Racks", target: { printerIds: [idOf("Rowan")] } };
  // First in line, bound to Rowan and still being sliced. The state given here replaces the READY
  // that bedOf sets for a bed with models.
  bedOf(quarn, { ...isNext, sliceState: SliceState.SLICING }, "A1");
  bedOf(quarn, {}, "A1");
  await client(QueueService).enqueue({ bedIds: ["next", "bed", "bed"] });
  // Jobs without a printer are left out, so this lists what has started, in the order in which it
  // was enqueued.
  const started = () =>
    quarn.jobs.list().flatMap(({ name, printerId }) => (printerId ? `${name} ${printerId}` : []));
  await vi.advanceTimersByTimeAsync(2000);
  // The second Hooks could be printed on Rowan, which is idle, and still has to wait, because
  // taking Rowan would make Racks wait for a whole print.
  expect(started()).toEqual([`Hooks ${idOf("Alder")}`]);
  // Without a sliceState of its own the bed is READY again, which stands for the slicer having
  // finished.
  bedOf(quarn, isNext, "A1");
  await vi.advanceTimersByTimeAsync(2000);
  expect(started()).toEqual([`Racks ${idOf("Rowan")}`, `Hooks ${idOf("Alder")}`]);
});

test("a printer is not kept for a bed that waits for a drive", async () => {
  const { quarn, client } = await testQuarn();
  added(quarn, "Rowan");
  // The files lie on a removable drive that is not there. The reason expected below takes its
  // name, Stick, from this path.
  quarn.storage.value = { folder: "/media/me/Stick/quarn files", others: [], to: "" };
  const items = [{ id: "part", name: "Rack", previewSha256: "0".repeat(64) }];
  // Needs slicing, like the bed in the test before, but the slicing cannot begin without the
  // drive. Nobody knows how long that takes, so Rowan must not stand idle for it.
  bedOf(quarn, { id: "away", title: "Racks", items, stale: true, sliceState: SliceState.PENDING });
  bedOf(quarn, {}, "A1");
  const queue = client(QueueService);
  await queue.enqueue({ bedIds: ["away", "bed"] });
  const why = "Stick is not connected";
  const { lanes, waiting } = await queue.forecast({});
  // The start can be compared exactly because the faked clock has not moved since the forecast was
  // made. It is a bigint, as the message's other times are.
  expect(lanes[0]?.prints).toMatchObject([{ name: "Hooks", startsAt: BigInt(Date.now()) }]);
  expect(waiting).toMatchObject([{ name: "Racks", why }]);
  const { jobs } = await queue.listQueue({});
  // A place is counted among the prints in line at that printer and not in the whole queue, so
  // Hooks is 1 there although it is second in the queue.
  expect(jobs.map(({ lines }) => lines.map(({ place }) => place))).toEqual([[], [1]]);
  await vi.advanceTimersByTimeAsync(2000);
  const [racks, hooks] = quarn.jobs.list();
  expect(racks).toMatchObject({ state: JobState.QUEUED, waiting: why });
  expect(hooks?.printerId).toBe(idOf("Rowan"));
});

test("a bed that is changed while it waits starts a minute after that, on the printer kept for it", async () => {
  const { quarn, client } = await testQuarn();
  added(quarn, "Rowan");
  const queue = client(QueueService);
  // Holds both prints back until the bed has been changed. Otherwise the first would start before
  // the test gets to the change.
  await client(PrinterService).setPlateClear({ printerId: idOf("Rowan"), clear: false });
  bedOf(quarn, {}, "A1");
  bedOf(quarn, { id: "other", title: "Racks" }, "A1");
  await queue.enqueue({ bedIds: ["bed", "other"] });
  // Other beds of these tests have no updatedAt, so they start without the minute's wait that this
  // one brings about.
  const change = (more: BedFields) =>
    bedOf(quarn, { ...more, updatedAt: BigInt(Date.now()) }, "A1");
  const sliceAnew = () =>
    quarn.slices.put(create(SliceSchema, { id: "slice", createdAt: BigInt(Date.now()) }));
  await vi.advanceTimersByTimeAsync(1000);
  sliceAnew();
  change({});
  await client(PrinterService).setPlateClear({ printerId: idOf("Rowan"), clear: true });
  await vi.advanceTimersByTimeAsync(40_000);
  // The changes are made at 1 and at 41 seconds, and the minute runs from the later one, to 101.
  // At 99 seconds Hooks therefore still waits, and at 102 it is starting. Counted from the first
  // change, it would have started at 61.
  change({});
  await vi.advanceTimersByTimeAsync(58_000);
  const [hooks, racks] = (await queue.listQueue({})).jobs;
  // Racks is ready and has no reason of its own to wait, yet it does not take Rowan in the
  // meantime: the printer is kept for the print ahead of it.
  expect([hooks?.waiting, racks?.waiting]).toEqual(["Starts a minute after its last change", ""]);
  await vi.advanceTimersByTimeAsync(3000);
  const { jobs } = await queue.listQueue({});
  expect(jobs.map(({ name, state }) => [name, state])).toEqual([
    ["Hooks", JobState.STARTING],
    ["Racks", JobState.QUEUED],
  ]);
});

test("an engraved id tells what was printed, also once its bed is sliced anew", async () => {
  const { quarn, client } = await testQuarn();
  added(quarn, "Rowan");
  const instances = [{ uid: "hook-1" }];
  const slice = (id: string) =>
    quarn.slices.put(create(SliceSchema, { id, createdAt: BigInt(Date.now()), instances }));
  // This is the id that bedOf gives as the bed's sliceId, so it has to exist before the print
  // starts for the job to have an engraved id to keep.
  slice("slice");
  bedOf(quarn, {}, "A1");
  await client(QueueService).enqueue({ bedIds: ["bed"] });
  await vi.advanceTimersByTimeAsync(60_000);
  slice("newer");
  const history = client(HistoryService);
  // The search takes part of an id, while lookupUid below takes the whole of it and leads to the
  // slice that was printed, not to the newer one.
  const { matches } = await history.searchUids({ text: "hook" });
  expect(matches).toMatchObject([{ uid: "hook-1", printerId: idOf("Rowan") }]);
  expect((await history.lookupUid({ uid: "hook-1" })).slice?.id).toBe("slice");
});

test("a plate is what it was, until a person or a print changes it", async () => {
  const { quarn, client } = await testQuarn();
  added(quarn, "Rowan");
  const id = idOf("Rowan");
  const queue = client(QueueService);
  const printers = client(PrinterService);
  bedOf(quarn, {}, "A1");
  // One bed with a count of 2 makes two jobs, so there is a next print to be mistaken for the one
  // that is stopped.
  await queue.enqueue({ bedIds: ["bed"], count: 2 });
  const states = () => quarn.jobs.list().map(({ state }) => JobState[state]);
  const rowan = () => quarn.printers.get(id);
  const stopped = { status: PrinterStatus.FAILED, stopped: true };
  // Makes the printer tell of an earlier print that failed, whose state must not be taken for that
  // of the new job while this is still on its way.
  quarn.printers.put({ ...found(rowan(), "the printer"), ...stopped });

  // Stopped before it has come to the printer, a print leaves nothing there.
  await vi.advanceTimersByTimeAsync(1000);
  expect(states()).toEqual(["STARTING", "QUEUED"]);
  // Its printer tells of the last one until then.
  await vi.advanceTimersByTimeAsync(4000);
  expect(rowan()).toMatchObject(stopped);
  await printers.controlPrint({ printerId: id, action: PrintAction.STOP });
  expect(rowan()).toMatchObject({ plateClear: true, removable: true });
  expect(quarn.jobs.list()[0]).toMatchObject({ state: JobState.CANCELED, percent: 0 });

  // Who still sees an earlier print does nothing to the next one, nor to its plate.
  const jobId = quarn.jobs.list()[0]?.id;
  await vi.advanceTimersByTimeAsync(2000);
  // The jobId says which print the person had in view. Without it the stop would hit the second
  // print, which is the current one by now.
  const stop = printers.controlPrint({ printerId: id, action: PrintAction.STOP, jobId });
  await expect(stop).rejects.toThrow("That print is over");
  // Lets the hour of the second print pass within the 5 seconds below.
  quarn.clock.speed = 3600;
  await vi.advanceTimersByTimeAsync(5000);
  expect(states()).toEqual(["CANCELED", "SUCCEEDED"]);
  const clear = printers.setPlateClear({ printerId: id, clear: true, jobId });
  await expect(clear).rejects.toThrow("Another print has been on the plate");
  const { events } = await printers.listPrinterEvents({ printerId: id });
  expect(events[0]?.text).toBe("finished: Hooks");
  // Kept from before the removal, to compare with what the printer has once it is added again.
  const { plateMark, trays } = rowan() ?? {};
  await printers.setBroken({ printerId: id, broken: true, note: "The fan is stuck" });
  await printers.removePrinter({ id });
  // Awaited only after the clock has been advanced, as adding needs the timers to run. The same
  // serial makes it the same printer, so its plate, its fault and its trays have to come back with
  // it.
  const adding = printers.addPrinter({ serial: id, accessCode: ACCESS_CODE });
  await queue.enqueue({ bedIds: ["bed"] });
  await vi.advanceTimersByTimeAsync(5000);
  await adding;
  expect(rowan()).toMatchObject({ plateClear: false, plateMark });
  expect(rowan()?.broken?.note).toBe("The fan is stuck");
  expect(rowan()?.trays.map(({ color }) => color)).toEqual(trays?.map(({ color }) => color));
  // The third print stays in the queue, since Rowan came back broken and with a plate that is not
  // clear.
  expect(states()).toEqual(["CANCELED", "SUCCEEDED", "QUEUED"]);
});

test("whoever says that a printer is gone or broken ends the print that it died with", async () => {
  const { quarn, client } = await testQuarn();
  added(quarn, "Rowan");
  const id = idOf("Rowan");
  const queue = client(QueueService);
  const printers = client(PrinterService);
  const rowan = () => quarn.printers.get(id);
  const last = () => quarn.jobs.list().at(-1);
  const setOnline = (online: boolean) =>
    feature.controls?.(quarn).printer?.(id, { set: { online } });
  const stop = () => printers.controlPrint({ printerId: id, action: PrintAction.STOP });
  const markBroken = () => printers.setBroken({ printerId: id, broken: true, note: "It smells" });
  // Each entry is what somebody does and the failure that the job should then show. Removing the
  // printer has to come last, because the rounds before it go on using Rowan.
  const ways: [() => Promise<unknown>, failure: string][] = [
    [markBroken, "It smells"],
    // It was marked before it died.
    [stop, "It smells"],
    [() => queue.markFailed({ jobId: last()?.id, note: "It fell" }), "It fell"],
    [() => printers.removePrinter({ id }), "Rowan was removed"],
  ];
  for (const [say, failure] of ways) {
    bedOf(quarn, {}, "A1");
    await queue.enqueue({ bedIds: ["bed"] });
    // Five seconds at this speed are 500 of the 3600 seconds, so the print is under way and far
    // from its end when the printer goes silent.
    quarn.clock.speed = 100;
    await vi.advanceTimersByTimeAsync(5000);
    // While it is heard from, it tells itself how its print ends.
    await (say === stop ? markBroken() : say().catch(() => {}));
    // Printer still online: whether the call was refused or only marked Rowan broken, it must not
    // have ended the print.
    expect(last()?.state).toBe(JobState.PRINTING);
    expect(rowan()?.removable).toBe(false);
    setOnline(false);
    // A printer cannot be removed in the middle of a print while it is heard from. Once it is
    // offline this is allowed, as its print may not come to an end otherwise.
    expect(rowan()?.removable).toBe(true);
    // A stop cannot reach a printer that is offline, so the person is pointed to the ways that do
    // work. If Rowan is already marked broken, the stop is accepted and ends the print, which is
    // what the second round is about, so it must not be used up here.
    if (!rowan()?.broken) await expect(stop()).rejects.toThrow("mark it broken or remove it");
    await say();
    expect(last()).toMatchObject({ state: JobState.FAILED, failure });
    expect(quarn.beds.get("bed")?.state).toBe(BedState.FAILED);
    // After the last way Rowan is gone, and there is nothing left to look at or to put right.
    if (!rowan()) continue;
    expect(rowan()).toMatchObject({ plateClear: false, status: PrinterStatus.FAILED });
    // Puts Rowan back in order for the next round: online, not broken and with a clear plate. If
    // one of these were left out, the next print would not start.
    setOnline(true);
    await printers.setBroken({ printerId: id, broken: false });
    await printers.setPlateClear({ printerId: id, clear: true });
  }
});

test("a print goes to another printer when the one that it was being sent to would not get it any more", async () => {
  const { quarn, client } = await testQuarn();
  added(quarn, "Birch", "Cedar");
  const [birch, cedar] = ["Birch", "Cedar"].map(idOf) as [string, string];
  const printers = client(PrinterService);
  const set = (printerId: string, fields: object) =>
    feature.controls?.(quarn).printer?.(printerId, { set: fields });
  const filaments = [{ material: "PLA", color: "#FFFFFF", grams: 12 }];
  const white = { filament: "Bambu PLA Basic", color: "#FFFFFF" };
  // The bed is sliced for the models of both printers, so that Cedar can take over without
  // anything being sliced again.
  const variants = ["P1S", "X1C"].map((model) => ({
    model,
    summary: { ...SUMMARY, model, filaments },
  }));
  bedOf(quarn, { settings: white, variants }, "P1S", "X1C");
  // What may happen to Birch while the file is on its way. The red put into its tray is not undone
  // after the round, so that entry has to stay last: from then on Birch lacks the white that the
  // bed needs.
  const happens: ((printerId: string) => unknown)[] = [
    (printerId) => set(printerId, { online: false }),
    (printerId) => set(printerId, { errors: [{ code: "0300_8004", message: "It is clogged" }] }),
    (printerId) => printers.setBroken({ printerId, broken: true, note: "The fan" }),
    (printerId) =>
      printers.setTray({ printerId, tray: 3, filamentId: "B-PLA-BASIC", color: "#C12E1F" }),
  ];
  for (const happen of happens) {
    await client(QueueService).enqueue({ bedIds: ["bed"] });
    await vi.advanceTimersByTimeAsync(1000);
    // Taken from the end, because a print stopped after it has started stays in the list as
    // canceled, so earlier rounds leave theirs behind.
    const job = () => quarn.jobs.list().at(-1);
    expect(job()).toMatchObject({ state: JobState.STARTING, printerId: birch });
    // Not awaited, since some of these calls answer only when the timers run, which they do in the
    // next line.
    void happen(birch);
    await vi.advanceTimersByTimeAsync(2000);
    expect(job()).toMatchObject({ state: JobState.STARTING, printerId: cedar });
    // Nothing may be left running on Birch, or the same print would be made twice.
    expect(quarn.machines.get(birch)?.run).toBeUndefined();
    await printers.controlPrint({ printerId: cedar, action: PrintAction.STOP });
    set(birch, { online: true, errors: [] });
    await printers.setBroken({ printerId: birch, broken: false });
  }
});

test("a changer frees the plates of prints that end with its routine", async () => {
  const { quarn, client } = await testQuarn();
  added(quarn, "Rowan");
  const printerId = idOf("Rowan");
  bedOf(quarn, {}, "A1");
  await client(QueueService).enqueue({ bedIds: ["bed"], count: 3 });
  await vi.advanceTimersByTimeAsync(1000);
  // Set after the first print has started, so that one was sent without the routine at its end,
  // and a person still has to clear its plate. The two after it are sent with the routine.
  await client(PrinterService).setPlateChanger({ printerId, kindId: "plate-clearer" });
  quarn.clock.speed = 3600;
  // A job that has not ended has an endedAt of 0n, which is falsy.
  const printed = () => quarn.jobs.list().filter(({ endedAt }) => endedAt).length;
  await vi.advanceTimersByTimeAsync(20_000);
  expect(printed()).toBe(1);
  await client(PrinterService).setPlateClear({ printerId, clear: true });
  await vi.advanceTimersByTimeAsync(20_000);
  // After one clearing by hand both remaining prints get through, so the plate between them was
  // freed by the changer.
  expect(printed()).toBe(3);
  // What is reported hours later says nothing of the changer.
  const errors = [{ code: "0300_8004", message: "The nozzle is clogged." }];
  feature.controls?.(quarn).printer?.(printerId, { set: { errors } });
  await vi.advanceTimersByTimeAsync(1000);
  expect(quarn.printers.get(printerId)?.plateClear).toBe(true);
});

test("a changer that has no plate left, or may have jammed, leaves the plate to the person", async () => {
  const { quarn, client } = await testQuarn();
  added(quarn, "Rowan");
  const printerId = idOf("Rowan");
  const printers = client(PrinterService);
  const jammed = { errors: [{ code: "HMS_0300", message: "The changer is jammed" }] };
  const set = (fields: object) => feature.controls?.(quarn).printer?.(printerId, { set: fields });
  const clear = () => printers.setPlateClear({ printerId, clear: true });
  const states = () => quarn.jobs.list().map(({ state }) => JobState[state]);
  // Only open notifications count, so a demand that has been dealt with must have been closed to
  // be missing here.
  const asked = () =>
    quarn.notifications.list().flatMap(({ state, body }) => (state === "open" ? body : []));
  // Clears the error and checks that this alone does not free the plate: the last print still
  // waits until somebody says that the plate is clear.
  const setAside = async () => {
    await printers.clearErrors({ printerId });
    await vi.advanceTimersByTimeAsync(1000);
    expect(quarn.jobs.list().at(-1)?.waiting).toBe("Waits for a clear plate on Rowan");
    set({ errors: [] });
  };
  // No plates are loaded yet, so the first print ends with nothing for the changer to put on, and
  // the three after it wait.
  await printers.setPlateChanger({ printerId, kindId: "plate-stack" });
  bedOf(quarn, {}, "A1");
  await client(QueueService).enqueue({ bedIds: ["bed"], count: 4 });
  quarn.clock.speed = 3600;
  await vi.advanceTimersByTimeAsync(20_000);
  expect(states()).toEqual(["SUCCEEDED", "QUEUED", "QUEUED", "QUEUED"]);
  const load = "Its stack of plates is empty: load some, and say on its page how many.";
  expect(asked()).toEqual([load]);

  await printers.loadPlates({ printerId, plates: 9 });
  await clear();
  await vi.advanceTimersByTimeAsync(1000);
  set(jammed);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(states()).toEqual(["SUCCEEDED", "SUCCEEDED", "QUEUED", "QUEUED"]);
  const why = "The changer is jammed. Its plate waits to be cleared for the next print.";
  expect(asked()).toEqual([why]);
  // One of the nine plates is counted as used although the changer reported a jam during that
  // print.
  expect(quarn.printers.get(printerId)?.plateChanger?.platesLeft).toBe(8);
  await setAside();

  // The fault may come when the next print is on its way already.
  await clear();
  // Goes in steps of half a second to catch the moment when the last print is being sent. One long
  // advance at this speed could run past it.
  while (states()[3] !== "STARTING") await vi.advanceTimersByTimeAsync(500);
  // Slowed down so that the print is still on its way when the jam is reported. It then goes back
  // into the queue, as the states below show.
  quarn.clock.speed = 1;
  set(jammed);
  await vi.advanceTimersByTimeAsync(1000);
  expect(states()).toEqual(["SUCCEEDED", "SUCCEEDED", "SUCCEEDED", "QUEUED"]);
  expect(asked()).toEqual([why]);
  await setAside();
});

test("a build plate is told of where it lies, until its printer's changer puts another there", async () => {
  const { quarn, client } = await testQuarn();
  added(quarn, "Alder", "Rowan");
  const [alder, rowan] = ["Alder", "Rowan"].map(idOf) as [string, string];
  const printers = client(PrinterService);
  const { plate } = await printers.createBuildPlate({ type: "Cool Plate", name: "C" });
  const side = BuildPlateSide.SECOND;
  // One after the other, because the order matters: the same plate is first put on Alder and then
  // on Rowan, which takes it off Alder.
  for (const printerId of [alder, rowan])
    await printers.setBuildPlate({ printerId, buildPlateId: plate?.id, side });
  const { events } = await printers.listPrinterEvents({ printerId: alder });
  expect(events.map(({ text }) => text)).toContain("C is on Rowan now");

  await printers.setPlateChanger({ printerId: rowan, kindId: "plate-stack" });
  await printers.loadPlates({ printerId: rowan, plates: 2 });
  bedOf(quarn, { target: { printerIds: [rowan] } }, "A1");
  await client(QueueService).enqueue({ bedIds: ["bed"], count: 2 });
  quarn.clock.speed = 3600;
  await vi.advanceTimersByTimeAsync(20_000);
  // After the first print the changer has put on a plate from its stack, and nobody has said which
  // one that is.
  expect(quarn.printers.get(rowan)?.buildPlate).toBeUndefined();
  // Hides the imported found within this test. It gives the name of the build plate for each job
  // that the search text finds.
  const found = async (text: string) =>
    (await client(HistoryService).listJobs({ text })).jobs.map(
      ({ buildPlate }) => buildPlate?.name,
    );
  // The latest print comes first: the second was made on an unnamed plate from the stack, the
  // first on C.
  expect(await found("hooks")).toEqual([undefined, "C"]);
  expect(await found("cool plate")).toEqual(["C"]);
  // These would find nearly every print.
  for (const text of ["plate", "side", "second"]) expect(await found(text)).toEqual([]);
});

test("a print handed to Bambu Connect that nobody starts is ready again, in its place", async () => {
  const { quarn, client } = await testQuarn();
  added(quarn, "Rowan");
  const id = idOf("Rowan");
  const rowan = quarn.printers.get(id) as Printer;
  // Quarn may not start prints on Rowan itself, so they have to be handed over and started by a
  // person. The plate is not clear either, which keeps the first one from being started.
  quarn.printers.put({ ...rowan, controlAllowed: false, plateClear: false });
  const queue = client(QueueService);
  const shown = async () =>
    (await queue.listQueue({})).jobs.map(({ name, state }) => `${name} ${JobState[state]}`);
  bedOf(quarn, {}, "A1");
  bedOf(quarn, { id: "other", title: "Racks" }, "A1");
  await queue.enqueue({ bedIds: ["bed", "other"] });
  const [hooks] = (await queue.listQueue({})).jobs;
  await queue.handOff({ jobId: hooks?.id });
  await queue.enqueue({ bedIds: ["other"] });
  // On no printer yet, it cannot have failed.
  const failed = queue.markFailed({ jobId: hooks?.id });
  await expect(failed).rejects.toThrow("Hooks is not over yet");
  expect(await shown()).toEqual(["Hooks STARTING", "Racks QUEUED", "Racks QUEUED"]);
  // The file that was handed over is printed whatever becomes of the bed.
  bedOf(quarn, { title: "Other hooks" });
  // Past the time for which a handed print is waited for. It goes back to the head of the queue,
  // and from there it follows its bed again, as the new title shows.
  await vi.advanceTimersByTimeAsync(11 * 60_000);
  expect(await shown()).toEqual(["Other hooks QUEUED", "Racks QUEUED", "Racks QUEUED"]);
  await queue.cancelJob({ jobId: hooks?.id });

  const [racks] = (await queue.listQueue({})).jobs;
  await queue.handOff({ jobId: racks?.id });
  // Takes the parts off the bed and renames it while its file is handed over. The job must keep
  // the name and the slice that it was handed over with.
  quarn.beds.put({ ...bedOf(quarn, { id: "other", items: [] }), title: "Empty bed" });
  await client(PrinterService).setPlateClear({ printerId: id, clear: true });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(quarn.jobs.get(racks?.id ?? "")).toMatchObject({
    ...{ state: JobState.PRINTING, name: "Racks", printerId: id },
    slice: { model: "A1" },
  });
});

test("a print that nobody started after all is where it was, and made from its bed as it is by then", async () => {
  const { quarn, client } = await testQuarn();
  added(quarn, "Rowan");
  const rowan = quarn.printers.get(idOf("Rowan")) as Printer;
  quarn.printers.put({ ...rowan, controlAllowed: false, plateClear: false });
  bedOf(quarn, { version: 1, items: [{ id: "part", entryId: "hook" }] }, "A1");
  const queue = client(QueueService);
  // A print for later does not start by itself, even on a free printer, until somebody moves it
  // up.
  await queue.enqueue({ bedIds: ["bed"], later: true });
  const jobId = quarn.jobs.list()[0]?.id ?? "";
  await queue.handOff({ jobId });
  // Nor is it waited for until a clock that was set back has caught up.
  vi.setSystemTime(Date.now() - 24 * HOUR);
  await vi.advanceTimersByTimeAsync(11 * 60_000);
  // The bed has a new version, another slice and parts without the entryId of before, so whatever
  // the job kept from the hand-off can be told from what the bed is now.
  quarn.beds.put({ ...bedOf(quarn, { version: 2 }, "A1"), sliceId: "another" });
  quarn.printers.put(rowan);
  await vi.advanceTimersByTimeAsync(1000);
  // Rowan can be controlled again and is free, so the print being still for later is what holds it
  // back.
  expect(quarn.jobs.get(jobId)).toMatchObject({ state: JobState.QUEUED, later: true });
  expect((await client(HistoryService).listJobs({ entryId: "hook" })).jobs).toEqual([]);
  // Without a beforeJobId the print is moved up among those that are ready, and so it starts.
  await queue.moveJob({ jobId });
  await vi.advanceTimersByTimeAsync(1000);
  // The print counts as one of the present version of the bed and not of the earlier one that had
  // been handed over.
  expect(quarn.beds.get("bed")).toMatchObject({ state: BedState.PRINTING, printingEarlier: false });
});

test("a print stands where it was dropped, also when the one after it has just gone", async () => {
  const { quarn, client } = await testQuarn();
  const queue = client(QueueService);
  const ids = ["a", "b", "c", "d"];
  for (const id of ids) bedOf(quarn, { id, title: id });
  await queue.enqueue({ bedIds: ids });
  const [, , third, last] = (await queue.listQueue({})).jobs;
  await queue.cancelJob({ jobId: third?.id });
  // The second time nobody knows any more where that was.
  for (const _ of [1, 2]) {
    // The job named here is no longer in the queue. The print still goes to the place which that
    // one had, after b, and it stays there when the same move is made again.
    await queue.moveJob({ jobId: last?.id, beforeJobId: third?.id });
    expect((await queue.listQueue({})).jobs.map(({ name }) => name)).toEqual(["a", "b", "d"]);
  }
  // Other windows show it there too, and no print of a bed that is gone.
  const stream = client(WatchService).watch({})[Symbol.asyncIterator]();
  const next = async () => (await stream.next()).value?.event.value.topic;
  await next();
  // Asked for before the move, so that the stream is already waiting when the change is told.
  const told = next();
  await queue.moveJob({ jobId: last?.id });
  quarn.beds.delete("a");
  // Moving the print tells of the queue. Deleting the bed tells first of the beds and then of the
  // queue, since its print is no longer shown.
  expect([await told, await next(), await next()]).toEqual([Topic.QUEUE, Topic.BEDS, Topic.QUEUE]);
  // Closes the stream, which would otherwise stay open after the test.
  await stream.return?.();
});

test("a waiting print keeps its place whatever becomes of its bed, and starts only with parts on that", async () => {
  const { quarn, client } = await testQuarn();
  added(quarn, "Rowan");
  const [queue, service] = [client(QueueService), client(BedService)];
  const plate = (id: string) =>
    bedOf(quarn, { id, groupId: id, title: id, items: [{ id: `part of ${id}` }] }, "A1");
  const a = plate("a");
  plate("b");
  quarn.printers.put({ ...(quarn.printers.get(idOf("Rowan")) as Printer), plateClear: false });
  await queue.enqueue({ bedIds: ["a", "b"] });
  await queue.enqueue({ bedIds: ["a", "b"], later: true });
  const shown = async () => {
    const { jobs } = await queue.listQueue({});
    return jobs.map(({ bedId, later }) => (later ? `later ${bedId}` : bedId)).join();
  };
  // A save replaces the beds of the group as a whole, so calling it without any takes the bed
  // away. The current version is fetched each time, because the save before has changed it.
  const save = async (...beds: Bed[]) => {
    const { current: version } = await service.listBedVersions({ groupId: "a" });
    await service.saveSets({ sets: [{ groupId: "a", version, beds }] });
    return shown();
  };
  // The prints of the missing bed are hidden and not deleted: the loop below puts a bed with the
  // same id back and finds them in their old places.
  expect(await save()).toBe("b,later b");
  const other = { ...a, items: [{ ...a.items[0], id: "another part" }] } as Bed;
  // The last of these leaves the bed without parts, and the checks after the loop rely on that.
  for (const beds of [[a], [{ ...a, items: [] }], [other], [{ ...a, items: [] }]])
    expect(await save(...beds)).toBe("a,b,later a,later b");
  const [ready, , later] = (await queue.listQueue({})).jobs;
  for (const job of [ready, later])
    expect(job).toMatchObject({ waiting: "It has no parts on it", lines: [], waitingOnCodes: [] });
  await client(PrinterService).setPlateClear({ printerId: idOf("Rowan"), clear: true });
  await vi.advanceTimersByTimeAsync(1000);
  // The print of b gets the printer although a is ahead of it, as an empty bed does not hold up
  // those behind it.
  const started = quarn.jobs.where("state", JobState.STARTING);
  expect(started.map(({ bedId }) => bedId)).toEqual(["b"]);

  // Nobody means what is put there tomorrow to start by itself. Whoever took the parts off has a day.
  await vi.advanceTimersByTimeAsync(HOUR / 5);
  expect(await shown()).toBe("later a,later a,later b");
  const up = queue.moveJob({ jobId: ready?.id });
  await expect(up).rejects.toThrow("has no parts on it");
  // A day after the parts were taken off, both prints of the empty bed have left the queue, and
  // just the one of b is left.
  vi.setSystemTime(Date.now() + 24 * HOUR);
  await vi.advanceTimersByTimeAsync(HOUR / 4);
  expect(await shown()).toBe("later b");
});

test("prints that the queue's order has lost stand at its end", async () => {
  const { quarn, client } = await testQuarn();
  const queue = client(QueueService);
  const names = async () => (await queue.listQueue({})).jobs.map(({ name }) => name);
  const ids = ["a", "b", "c", "d"];
  for (const id of ids) bedOf(quarn, { id, title: id });
  await queue.enqueue({ bedIds: ids });
  const jobs = quarn.jobs.list();
  // Leaves only the third job in the stored order. Those missing from it are listed behind it, in
  // the order in which they were enqueued.
  quarn.note<string[]>("queue order", []).value = [jobs[2]?.id ?? ""];
  expect(await names()).toEqual(["c", "a", "b", "d"]);
  // Both jobs are missing from the stored order, and still one can be put before the other.
  await queue.moveJob({ jobId: jobs[3]?.id, beforeJobId: jobs[0]?.id });
  expect(await names()).toEqual(["c", "d", "a", "b"]);
});

test("a clock that is set back takes nothing off a print", async () => {
  const { quarn, client } = await testQuarn();
  added(quarn, "Rowan");
  bedOf(quarn, {}, "A1");
  await client(QueueService).enqueue({ bedIds: ["bed"] });
  await vi.advanceTimersByTimeAsync(HOUR / 2);
  vi.setSystemTime(Date.now() - 2 * HOUR);
  // The half hour before and these 0.6 hours make 1.1 hours, enough for a print of about 1.04. By
  // the clock it ends almost an hour before it began, so its end is set to its start and it does
  // not last a negative time.
  await vi.advanceTimersByTimeAsync(0.6 * HOUR);
  const [job] = quarn.jobs.list();
  expect(job?.state).toBe(JobState.SUCCEEDED);
  expect(job?.endedAt).toBe(job?.startedAt);
});

test("a print ends when it ended, also while the computer was off", async () => {
  const first = await testQuarn();
  added(first.quarn, "Cedar", "Rowan");
  bedOf(first.quarn, { target: { printerIds: [idOf("Cedar")] } }, "X1C");
  bedOf(first.quarn, { id: "other", target: { printerIds: [idOf("Rowan")] } }, "A1");
  const queue = first.client(QueueService);
  await queue.enqueue({ bedIds: ["bed"] });
  await vi.advanceTimersByTimeAsync(HOUR / 2);
  const sentAt = Date.now();
  await queue.enqueue({ bedIds: ["other"] });
  await vi.advanceTimersByTimeAsync(1000);
  // Closed one second after the second print was sent and half an hour into the first, so neither
  // end is seen by this quarn.
  first.close();

  vi.setSystemTime(Date.now() + 24 * HOUR);
  // Opens the same folder a day later. Both prints must get the times at which they really began
  // and ended, not the time at which they were found finished.
  const { quarn } = await testQuarn({ folder: first.folder });
  await vi.advanceTimersByTimeAsync(3000);
  const hours = quarn.jobs
    .list()
    .map(({ startedAt, endedAt }) => Number(endedAt - startedAt) / HOUR);
  // With a precision of 1 the value may differ by less than 0.05 hours, which is 3 minutes.
  expect(hours).toEqual([expect.closeTo(1.04, 1), expect.closeTo(1.04, 1)]);
  const [, late] = quarn.jobs.list();
  expect(Number(late?.startedAt) - sentAt).toBeLessThan(60_000);
  // The plate has been occupied since the print ended on it, not since quarn was opened again.
  expect(quarn.printers.get(idOf("Rowan"))?.plateChangedAt).toBe(late?.endedAt);
});

test("the forecast says whose plate waits for a person, and what prints nowhere", async () => {
  const { quarn, client } = await testQuarn();
  added(quarn, "Alder", "Rowan");
  const printerId = idOf("Rowan");
  const printers = client(PrinterService);
  const queue = client(QueueService);
  bedOf(quarn, {}, "A1");
  await queue.enqueue({ bedIds: ["bed"] });
  await printers.setPlateClear({ printerId: idOf("Alder"), clear: false });
  const { lanes } = await queue.forecast({});
  // Alder comes first and has a plate to be cleared, so the print is planned on Rowan, which can
  // begin at once.
  expect(lanes.map(({ prints }) => prints.length)).toEqual([0, 1]);
  expect(quarn.jobs.list()[0]?.waiting).toBe("");
  // Leaves Rowan as the only lane, so that lanes[0] is Rowan from here on.
  await printers.removePrinter({ id: idOf("Alder") });
  await queue.cancelJob({ jobId: quarn.jobs.list()[0]?.id });

  await printers.setPlateChanger({ printerId, kindId: "plate-stack" });
  await printers.loadPlates({ printerId, plates: 2 });
  bedOf(quarn, {}, "A1");
  const byHand = async () => {
    const { lanes, waiting } = await queue.forecast({});
    return [lanes[0]?.prints.map(({ plateByHand }) => plateByHand), waiting.length];
  };
  await printers.setPlateClear({ printerId, clear: false });
  await queue.enqueue({ bedIds: ["bed"], count: 4 });
  // The first print waits for a person to clear the plate, the next two get the two plates of the
  // stack, and the fourth finds it empty and needs a person again.
  expect(await byHand()).toEqual([[true, false, false, true], 0]);
  await printers.setPlateClear({ printerId, clear: true });
  expect(await byHand()).toEqual([[false, false, false, true], 0]);
  await vi.advanceTimersByTimeAsync(1000);
  // The first print is running by now and no longer among the planned ones, so three are left.
  expect(await byHand()).toEqual([[false, false, true], 0]);
  // What follows a print that is paused starts nobody knows when.
  await printers.controlPrint({ printerId, action: PrintAction.PAUSE });
  const { lanes: held, ...plan } = await queue.forecast({});
  // A time of 0n means that it is not known. The end of the whole plan is unknown in the same way,
  // which endsUnknown says outright.
  expect(held[0]?.prints.map(({ startsAt }) => startsAt)).toEqual([0n, 0n, 0n]);
  expect(plan).toMatchObject({ endsAt: 0n, endsUnknown: true });
  feature.controls?.(quarn).printer?.(printerId, { set: { online: false } });
  expect((await queue.forecast({})).lanes[0]?.running?.endsAt).toBe(0n);

  // Put without models, so the bed has no variant that could be printed either. The running print
  // goes on, while the three waiting ones now all have the same reason.
  bedOf(quarn, { sliceState: SliceState.FAILED, summary: undefined });
  const why = "It could not be sliced";
  expect((await queue.forecast({})).waiting).toMatchObject([{ why }, { why }, { why }]);
  const { jobs } = await queue.listQueue({});
  // The first job is the one that is running, so it is left out here.
  expect(jobs.slice(1).map(({ lines, waiting }) => [lines, waiting])).toEqual([
    [[], why],
    [[], why],
    [[], why],
  ]);
});
