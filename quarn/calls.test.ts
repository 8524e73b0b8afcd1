/*
 * Drives the service calls through typed clients against a Quarn that each test makes for itself
 * with testQuarn, and checks both the answers and the state left behind. Some tests put beds or
 * jobs straight into the stores, to reach a state without playing out all that leads to it. Time
 * stands under the control of the tests: a call that waits for a timer is started first, then the
 * clock is moved, and only then is the call awaited. The printers come from the list in SHOP, and
 * a test adds those it needs before it uses them.
 */
import { setImmediate } from "node:timers/promises";
import { create } from "@bufbuild/protobuf";
import { type Client, Code, ConnectError } from "@connectrpc/connect";
import { strToU8, zipSync } from "fflate";
import { expect, test, vi } from "vitest";
import {
  Axis,
  BedSchema,
  BedService,
  BedState,
  HistoryService,
  JobState,
  PrintAction,
  PrinterService,
  PrinterStatus,
  QueueService,
  SettingsService,
  SliceState,
  StatsService,
  StillWorkingSchema,
  Topic,
  type WatchEvent,
  WatchService,
} from "../protocol";
import { ACCESS_CODE, SHOP } from "./printers/seed";
import type { Quarn } from "./quarn";
import { fakeClock, testQuarn } from "./test-quarn";

/**
 * The empty strings only satisfy the type checker. The order in SHOP matters: the tests expect the
 * first entry to be named Alder and the second Birch.
 */
const [ALDER = "", BIRCH = ""] = SHOP.map(({ id }) => id);

fakeClock();

/** Adding a printer takes a few seconds, which pass here at once. */
async function add(printers: Client<typeof PrinterService>, serial: string): Promise<void> {
  // Not awaited here: the timers this call waits for fire only when the next line moves the clock,
  // so awaiting at once would hang.
  const adding = printers.addPrinter({ serial, accessCode: ACCESS_CODE });
  await vi.advanceTimersByTimeAsync(3500);
  await adding;
}

/** A bed of one black part, sliced for the P1S. */
function slicedBed(quarn: Quarn, title: string, estimateSeconds = 3600) {
  // Put straight into the store. The title is also the id, so the tests can queue a bed by its
  // title.
  return quarn.beds.put(
    create(BedSchema, {
      id: title,
      groupId: title,
      title,
      items: [{ id: "part", name: "Hook.stl", mesh: { x: 20, y: 20, z: 30 } }],
      target: { any: true },
      sliceState: SliceState.READY,
      sliceId: "slice",
      summary: {
        model: "P1S",
        process: "0.20mm Standard",
        material: "PETG",
        estimateSeconds,
        filaments: [{ material: "PETG", color: "#000000", grams: 12 }],
      },
    }),
  );
}

/**
 * A printer's event gives its name and a change gives the name of its topic, so one list of
 * strings shows the order of both kinds.
 */
const wordsOf = ({ event }: WatchEvent) =>
  event.case === "printer" ? event.value.name : Topic[event.value?.topic ?? 0];

test("a stream tells every printer, then a change, then what changes before the call is answered", async () => {
  const { client } = await testQuarn();
  const printers = client(PrinterService);
  await add(printers, ALDER);
  await add(printers, BIRCH);
  // The watcher begins with one event for each printer and then a change without a topic, which is
  // why three events are read before anything is renamed.
  const stream = client(WatchService).watch({})[Symbol.asyncIterator]();
  const next = async () => wordsOf((await stream.next()).value as WatchEvent);
  expect([await next(), await next(), await next()]).toEqual(["Alder", "Birch", "UNSPECIFIED"]);

  // Asked for before the rename, so that a reader is already waiting when the change is sent.
  const told = next();
  await printers.renamePrinter({ printerId: ALDER, name: "Hazel" });
  // Lists are sorted by the names.
  expect([await told, await next()]).toEqual(["Hazel", "PRINTERS"]);

  // Nothing changes, so nothing is told but that the server is there.
  const quiet = next();
  // The name is the same as before, so the next event can only be the sign of life.
  await printers.renamePrinter({ printerId: ALDER, name: "Hazel" });
  // As long as the watcher's interval for signs of life; with less the reader would go on waiting.
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await quiet).toBe("UNSPECIFIED");
  await stream.return?.();
});

// Answers are kept under the method's name and the request id. One bed with a count of 2 makes 2
// jobs, so three calls with the id "once" leave 2, and the call with a new id brings them to 4.
test("a call that is repeated does its work once, also over a restart", async () => {
  const first = await testQuarn();
  slicedBed(first.quarn, "Hooks");
  const asked = { bedIds: ["Hooks"], count: 2, requestId: "once" };
  await first.client(QueueService).enqueue(asked);
  await first.client(QueueService).enqueue(asked);
  first.close();

  // The same folder carries the kept answers over to the second Quarn; with a new one the repeated
  // call would queue two more jobs.
  const second = await testQuarn({ folder: first.folder });
  await second.client(QueueService).enqueue(asked);
  const { jobs } = await second.client(QueueService).listQueue({});
  expect(jobs).toHaveLength(2);
  await second.client(QueueService).enqueue({ ...asked, requestId: "again" });
  expect((await second.client(QueueService).listQueue({})).jobs).toHaveLength(4);
});

test("a call that comes as the program ends does nothing, and hears that it is ending", async () => {
  const { quarn, client, close } = await testQuarn();
  const beds = client(BedService);
  const { bed } = await beds.createBed({});
  close();
  const isEnding = { code: Code.Unavailable, rawMessage: "quarn is ending" };
  await expect(beds.createBed({})).rejects.toMatchObject(isEnding);
  await expect(beds.copyBed({ bedId: bed?.id })).rejects.toMatchObject(isEnding);
  // Only the bed from before the end is there: neither the refused creation nor the refused copy
  // left anything.
  expect(quarn.beds.list()).toEqual([bed]);
});

test("a long call is held, then told that the work goes on, and answered once it is done", async () => {
  const { quarn, client } = await testQuarn();
  const settings = client(SettingsService);
  await settings.setRegistry({ url: "https://registry.example", key: "mine" });
  // Slows the simulated work so much that it outlasts the 25 seconds for which a call is held.
  quarn.clock.speed = 1 / 30;
  // Gives what came of the call and the seconds it took by the fake clock. The outcome is
  // "answered", or else the number of StillWorking details in the error, so 1 means that the work
  // goes on.
  const ask = async () => {
    const began = Date.now();
    const asking = settings.checkRegistry({ requestId: "long" }).then(
      () => "answered",
      (error: ConnectError) => error.findDetails(StillWorkingSchema).length,
    );
    let answer: string | number | undefined;
    asking.then((one) => {
      answer = one;
    });
    // The clock moves in small steps until the call settles, so the seconds are exact to about
    // half a second before they are rounded.
    while (answer === undefined) {
      await vi.advanceTimersByTimeAsync(500);
      // The disk takes its time by a clock of its own.
      await quarn.records.kept();
      await setImmediate();
    }
    return [answer, Math.round((Date.now() - began) / 1000)];
  };
  expect(await ask()).toEqual([1, 25]);
  // The same request id joins the work that is still running instead of starting it anew: 25
  // seconds passed in the first call and 11 more in this one, about 36 in all.
  expect(await ask()).toEqual(["answered", 11]);
  // The work is over by now, so the answer comes from the kept ones; how long that takes is left
  // open.
  expect(await ask()).toEqual(["answered", expect.any(Number)]);
});

test("a free printer takes the first print it can and prints it to the end", async () => {
  const { quarn, client } = await testQuarn();
  const printers = client(PrinterService);
  await add(printers, BIRCH);
  slicedBed(quarn, "Hooks");
  slicedBed(quarn, "Racks");
  const queue = client(QueueService);
  // Queued first on purpose: if the mark for later were ignored, this job would be taken before
  // Racks.
  await queue.enqueue({ bedIds: ["Hooks"], later: true });
  await queue.enqueue({ bedIds: ["Racks", "Hooks"] });
  const seen = new Set<string>();
  const printer = () => quarn.printers.get(BIRCH);
  // One step is 6000 ms, a tenth of a minute, so the loop gives up after 80 minutes. The print is
  // estimated at 3600 seconds, which leaves room for the preparation.
  for (let minute = 0; minute < 80 && printer()?.status !== PrinterStatus.FINISHED; minute += 0.1) {
    await vi.advanceTimersByTimeAsync(6000);
    const [job] = quarn.jobs.list().filter(({ bedId }) => bedId === "Racks");
    // A set keeps the order in which its entries first came and drops repeats, so hundreds of
    // samples shrink to the sequence of states.
    seen.add(`${PrinterStatus[printer()?.status ?? 0]} ${JobState[job?.state ?? 0]}`);
  }
  expect([...seen]).toEqual([
    "IDLE STARTING",
    "PREPARING PRINTING",
    "PRINTING PRINTING",
    "FINISHED SUCCEEDED",
  ]);
  // The end of a print marks the plate as not clear, and this is what holds back the next job
  // below.
  expect(printer()).toMatchObject({ plateClear: false, plateMark: { how: "print" } });
  expect(quarn.beds.get("Racks")).toMatchObject({ state: BedState.PRINTED, printed: 1 });

  // The next one waits for the plate, and the one for later is not touched.
  const waiting = (await queue.listQueue({})).jobs;
  expect(waiting.map((job) => [job.later, job.waiting])).toEqual([
    [false, "Waits for a clear plate on Birch"],
    [true, ""],
  ]);
  await printers.setPlateClear({ printerId: BIRCH, clear: true });
  await vi.advanceTimersByTimeAsync(1000);
  const [next] = (await queue.listQueue({})).jobs;
  expect(next).toMatchObject({ state: JobState.STARTING, printerId: BIRCH });
  // An hour in steps of half a second is much work for a busy computer.
}, 30_000);

test("a failed print is tried again first of those ready", async () => {
  const { quarn, client } = await testQuarn();
  slicedBed(quarn, "Hooks");
  slicedBed(quarn, "Racks");
  const queue = client(QueueService);
  await queue.enqueue({ bedIds: ["Hooks", "Racks"] });
  const [hooks] = (await queue.listQueue({})).jobs;
  if (!hooks) throw new Error("nothing is queued");
  // Sets the job to succeeded without printing it, so that there is a finished print to mark as
  // failed.
  quarn.jobs.put({ ...hooks, state: JobState.SUCCEEDED, endedAt: 5n });
  const answer = await queue.markFailed({ jobId: hooks.id, note: "spaghetti", retry: true });
  expect(answer.retry).toBe(true);
  // Somebody else had the same print open.
  const marked = queue.markFailed({ jobId: hooks.id, note: "warped", retry: true });
  // Only the first mark counts: the failure stays "spaghetti" and there is no third attempt, as
  // the checks below confirm.
  await expect(marked).rejects.toThrow("Hooks was marked failed already");
  const { jobs } = await queue.listQueue({});
  // The retry is a new job with attempt 2, and it goes ahead of Racks although Racks was queued
  // earlier.
  expect(jobs.map(({ name, attempt }) => `${name} ${attempt}`)).toEqual(["Hooks 2", "Racks 1"]);
  const { job, attempts } = await client(HistoryService).getJob({ id: hooks.id });
  expect(job).toMatchObject({ state: JobState.FAILED, failure: "spaghetti" });
  expect(attempts.map(({ attempt }) => attempt)).toEqual([1, 2]);
});

test("what cannot be done is refused with a code and a sentence", async () => {
  const { quarn, client } = await testQuarn();
  const printers = client(PrinterService);
  const queue = client(QueueService);
  const stats = client(StatsService);
  await add(printers, ALDER);
  quarn.beds.put(create(BedSchema, { id: "empty", title: "Nothing" }));
  const code = { accessCode: ACCESS_CODE };
  const moved = { printerId: ALDER, millimeters: 10 };
  // The calls are wrapped in functions so that each starts only when the loop reaches it. Their
  // order matters little, since none may change anything: Birch, for one, is still not found by
  // the call to home it, after several refused attempts to add it.
  const refusals: [() => Promise<unknown>, Code, RegExp][] = [
    [() => printers.addPrinter({ serial: "no", ...code }), Code.InvalidArgument, /serial number/],
    [
      () => printers.addPrinter({ serial: BIRCH, accessCode: "87654321" }),
      Code.FailedPrecondition,
      /refused the access code/,
    ],
    [
      () => printers.addPrinter({ serial: "01P00X000000000", ...code }),
      Code.FailedPrecondition,
      /No agent has heard/,
    ],
    [
      () => printers.addPrinter({ serial: BIRCH, host: "192.168.1.41", ...code }),
      Code.FailedPrecondition,
      /The printer at 192.168.1.41 is not /,
    ],
    [
      () => printers.addPrinter({ serial: BIRCH, host: "192.168.1.9", ...code }),
      Code.FailedPrecondition,
      /No answer from/,
    ],
    [
      () => printers.addPrinter({ serial: BIRCH, host: "203.0.113.9", ...code }),
      Code.FailedPrecondition,
      /no agent that can add/,
    ],
    [() => printers.jog({ ...moved, axis: Axis.X }), Code.FailedPrecondition, /Home it first/],
    [() => printers.jog({ ...moved, axis: Axis.E }), Code.FailedPrecondition, /170°/],
    [
      () => printers.controlPrint({ printerId: ALDER, action: PrintAction.PAUSE }),
      Code.FailedPrecondition,
      /no print/,
    ],
    [() => printers.setBroken({ printerId: ALDER, broken: true }), Code.InvalidArgument, /wrong/],
    [() => printers.home({ printerId: BIRCH }), Code.NotFound, /not found/],
    [() => queue.enqueue({ bedIds: ["gone"] }), Code.NotFound, /^The bed was not found/],
    [() => queue.moveJob({ jobId: "gone" }), Code.NotFound, /not in the queue any more/],
    [() => queue.enqueue({ bedIds: ["empty"] }), Code.FailedPrecondition, /no parts/],
    [() => client(HistoryService).lookupUid({ uid: "zz-99" }), Code.NotFound, /not found/],
    [() => client(BedService).getBed({ id: "gone" }), Code.NotFound, /not found/],
    [
      () => printers.renamePrinter({ printerId: ALDER, name: "a".repeat(501) }),
      Code.InvalidArgument,
      /too long: it can have 500/,
    ],
    [
      () => client(SettingsService).setRegistry({ url: "a".repeat(1e6) }),
      Code.InvalidArgument,
      /too long/,
    ],
    [() => stats.getStats({ to: 8n * 10n ** 15n }), Code.InvalidArgument, /days to come/],
    [() => stats.getStats({ from: -(8n * 10n ** 15n) }), Code.InvalidArgument, /20 years/],
    [() => stats.getStats({ zone: "Here" }), Code.InvalidArgument, /no time zone “Here”/],
  ];
  for (const [ask, wanted, words] of refusals) {
    // Both outcomes are turned into a value before the clock moves, so a call that fails meanwhile
    // is no unhandled rejection. A call that succeeds gives a plain Error, which then fails the
    // check for ConnectError.
    const asking = ask().then(
      () => new Error("it was done"),
      (error: unknown) => error,
    );
    await vi.advanceTimersByTimeAsync(3500);
    const error = (await asking) as ConnectError;
    expect(error).toBeInstanceOf(ConnectError);
    expect(error.rawMessage).toMatch(words);
    // Compared by name, so that a failing test shows words and not numbers.
    expect(Code[error.code]).toBe(Code[wanted]);
  }
});

test("a kit's preset makes a kind of plate changer, from a file or an archive", async () => {
  const { client } = await testQuarn();
  const printers = client(PrinterService);
  await add(printers, BIRCH);
  const preset = {
    type: "machine",
    name: "Swapper for the P1S",
    inherits: "Bambu Lab P1S 0.4 nozzle",
    machine_end_gcode: "G28\nM84",
    bed_exclude_area: ["0x0", "20x0", "20x20", "0x20"],
  };
  const json = strToU8(JSON.stringify(preset));
  // The readme is no preset; the import has to pass over it and find the one in the subfolder.
  const data = zipSync({ "printer/swapper.json": json, "readme.txt": strToU8("hello") });
  const [kind] = (await printers.importChangerKind({ fileName: "kit.bbscfg", data })).kinds;
  expect(kind).toMatchObject({
    name: "Swapper for the P1S",
    models: ["P1S"],
    source: "kit.bbscfg",
  });
  // A single text becomes a list of one value and an array keeps its entries. The type, the name
  // and the parent preset are not among the settings.
  expect(kind?.settings.map(({ key, values }) => [key, ...values])).toEqual([
    ["machine_end_gcode", "G28\nM84"],
    ["bed_exclude_area", "0x0", "20x0", "20x20", "0x20"],
  ]);

  const kindId = kind?.id ?? "";
  await printers.setPlateChanger({ printerId: BIRCH, kindId });
  const [birch] = (await printers.listPrinters({})).printers;
  expect(birch?.plateChanger).toMatchObject({ name: kind?.name, ready: true });
  // A hundred thousand entries of six characters each make about 600,000 characters of JSON.
  const endless = JSON.stringify({ ...preset, bed_exclude_area: Array(100_000).fill("0x0") });
  // These go in as bare JSON, without an archive. Should an import succeed, expect.unreachable
  // throws, and the second handler of the same then does not catch that, so the test fails.
  for (const [text, why] of [
    ["{}", "That file holds no printer preset"],
    [endless, "That file is too large for a preset"],
  ] as const)
    await printers.importChangerKind({ fileName: "other.json", data: strToU8(text) }).then(
      () => expect.unreachable(),
      (error: ConnectError) => expect(error.rawMessage).toBe(why),
    );
});
