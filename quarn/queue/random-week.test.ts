/*
 * Puts a quarn through a week of random mishaps under fake timers and checks what must hold
 * whatever happens. One seeded roll picks the events and the machines, and a follower on the
 * records notes each broken rule in `wrong`, while `asked` counts the jobs that ought to exist. A
 * restart replaces `shop`, so the helpers read it at the moment they are called. Once the week is
 * over, the machines are tended until the queue runs dry; then the notes and the count are
 * compared.
 */
import { setImmediate } from "node:timers/promises";
import { Code, ConnectError } from "@connectrpc/connect";
import { expect, test, vi } from "vitest";
import { JobState, PrintAction, PrinterService, QueueService } from "../../protocol";
import { setsOf } from "../beds/sets";
import { libraryOf } from "../library/library";
import { derive } from "../library/reading";
import { polygon, raised } from "../mesh/shapes";
import { printers as feature } from "../printers/feature";
import type { Machine } from "../printers/machines";
import { SHOP } from "../printers/seed";
import { fakeClock, testQuarn } from "../test-quarn";
import { isOver } from "./queue";
import { dice } from "./seed";

// Pictures would take longer than all the rest.
vi.mock(import("../printers/camera"), async (original) => ({
  ...(await original()),
  cameraPicture: async () => undefined,
  growing: async () => [],
}));

fakeClock();

/** Another number is another week. */
const SEED = 4;
const SPEED = 1800;
/**
 * Fake milliseconds per step: at 1800 times the speed, 500 ms are 900 seconds, a quarter of an
 * hour in the shop. A week is thus 672 ticks.
 */
const TICK = 500;
const TICKS = (7 * 24 * 3_600_000) / SPEED / TICK;

const RED = { color: "#C12E1F", colorCode: "10200" };

test("whatever befalls a shop, each print is made once, on a clear plate, and none waits for ever", async () => {
  const roll = dice(SEED);
  const one = <T>(list: readonly T[]) => list[Math.floor(roll() * list.length)] as T;
  // Broken rules are gathered rather than thrown, so the week runs on and the last assertion names
  // them together, each sentence once.
  const wrong = new Set<string>();

  // Speed and follower belong to one quarn, so both are set up again whenever the folder is
  // reopened.
  async function open(folder?: string) {
    const opened = await testQuarn({ folder });
    const { quarn, client } = opened;
    quarn.clock.speed = SPEED;
    quarn.records.follow((touched) => {
      for (const { now, was } of touched.of(quarn.machines)) {
        // A run changes many times while it prints; a different `jobId` is what marks a beginning.
        if (!now?.run || now.run.jobId === was?.run?.jobId) continue;
        const printer = quarn.printers.get(now.id);
        if (was?.run) wrong.add("a print began during another");
        if (!printer?.plateClear) wrong.add("a print began on a plate that was not clear");
        if (!printer?.online || printer.broken) wrong.add("a print began on an unfit printer");
      }
      // `markFailed` may turn a print that was over into a failed one. Any other change of its
      // state counts as wrong, and so does its removal, as `now` is missing then.
      for (const { now, was } of touched.of(quarn.jobs))
        if (was && isOver(was) && now?.state !== was.state && now?.state !== JobState.FAILED)
          wrong.add("a print that was over is not any more");
    });
    return { ...opened, queue: client(QueueService), printers: client(PrinterService) };
  }
  let shop = await open();

  const block = raised(
    polygon([
      [0, 0],
      [20, 0],
      [20, 20],
      [0, 20],
    ]),
    60,
  );
  const part = libraryOf(shop.quarn).add({ name: "Block" }, await derive(shop.quarn, block));
  const items = [{ id: "a", entryId: part.id, name: "Block" }];
  const cedar = SHOP.find(({ name }) => name === "Cedar")?.id ?? "";
  const beds = setsOf(shop.quarn).add(
    [{}, { target: { model: "A1" } }, { target: { printerIds: [cedar] } }, { settings: RED }].map(
      (more) => ({ items, ...more }),
    ),
    { what: "made the beds" },
  );

  // Raised or lowered after the request has been answered, so that a refused one leaves the count
  // alone.
  let asked = 0;
  const add = ({ id, accessCode }: Machine) => shop.printers.addPrinter({ serial: id, accessCode });
  const set = ({ id }: Machine, fields: object) =>
    feature.controls?.(shop.quarn).printer?.(id, { set: fields });
  const clear = ({ id }: Machine) => shop.printers.setPlateClear({ printerId: id, clear: true });
  const mend = ({ id }: Machine) => shop.printers.setBroken({ printerId: id, broken: false });
  const control = ({ id }: Machine, action: PrintAction) =>
    shop.printers.controlPrint({ printerId: id, action });
  const changer = ({ id }: Machine, kindId: string) =>
    shop.printers.setPlateChanger({ printerId: id, kindId });
  // Draws from the whole list, finished and running prints included, so moves and cancellations
  // are often refused. With no jobs yet it gives undefined.
  const printId = () => one(shop.quarn.jobs.list())?.id;
  const enqueue = async () => {
    await shop.queue.enqueue({ bedIds: [one(beds).id], count: 2, front: roll() < 0.3 });
    asked += 2;
  };
  // Repeated entries weigh the draw: `clear` stands four times among 24, so it comes up once in
  // six.
  const events: ((machine: Machine) => unknown)[] = [
    ...[add, add, clear, clear, clear, clear, mend, enqueue, enqueue],
    (machine) => set(machine, { online: true, errors: [] }),
    (machine) => set(machine, { online: false }),
    (machine) => set(machine, { errors: [{ code: "0300_8004", message: "It is clogged" }] }),
    ({ id }) => shop.printers.setPlateClear({ printerId: id, clear: false }),
    ({ id }) => shop.printers.setBroken({ printerId: id, broken: true, note: "The fan" }),
    ({ id }) => shop.printers.removePrinter({ id }),
    (machine) => control(machine, PrintAction.PAUSE),
    (machine) => control(machine, PrintAction.RESUME),
    (machine) => control(machine, PrintAction.STOP),
    (machine) => changer(machine, "plate-clearer"),
    (machine) => changer(machine, ""),
    () => shop.queue.moveJob({ jobId: printId(), beforeJobId: printId() }),
    async () => {
      await shop.queue.cancelJob({ jobId: printId() });
      asked -= 1;
    },
    async () => {
      // The answer tells whether a new job was made: a bed without parts is not queued again, even
      // when asked.
      if ((await shop.queue.markFailed({ jobId: printId(), retry: true })).retry) asked += 1;
    },
    // The computer is off for a while.
    async () => {
      shop.close();
      vi.setSystemTime(Date.now() + roll() * 60_000);
      shop = await open(shop.folder);
    },
  ];

  /** Lets it happen, and time go on. */
  async function pass(...happening: unknown[]): Promise<void> {
    // The catch is attached before time moves on, so a rejection during the tick is already
    // handled. `Promise.resolve` takes in events that return no promise, and the undefined of a
    // quiet tick.
    const happened = happening.map((one) =>
      Promise.resolve(one).catch((error: unknown) => {
        // What cannot be done at the moment is refused.
        const { code, message } = ConnectError.from(error);
        if (code !== Code.FailedPrecondition && code !== Code.NotFound) wrong.add(message);
      }),
    );
    // Time has to move before the requests are awaited: one that waits for a timer would otherwise
    // never finish.
    await vi.advanceTimersByTimeAsync(TICK);
    await Promise.all(happened);
    // Slices are written by a clock of their own.
    await setImmediate();
  }
  await pass(...SHOP.map(add));
  // About 200 of the 672 ticks bring an event; in the others time just passes.
  for (let tick = 0; tick < TICKS; tick++)
    await pass(roll() < 0.3 ? one(events)(one(SHOP)) : undefined);

  // Then somebody takes care of everything.
  const work = (machine: Machine) => set(machine, { online: true, errors: [] });
  await pass(...SHOP.map(work), ...SHOP.map(add));
  await pass(...SHOP.map(work));
  const left = () => shop.quarn.jobs.list().filter((job) => !isOver(job)).length;
  // One machine is tended per tick, in turn. The limit of 3000 ticks, some 31 days of shop time,
  // makes a print that waits for ever fail the test instead of hanging it.
  for (let tick = 0; tick < 3000 && left() > 0; tick++) {
    const machine = SHOP[tick % SHOP.length] as Machine;
    await pass(mend(machine), clear(machine), control(machine, PrintAction.RESUME));
  }
  expect([...wrong]).toEqual([]);
  // A lost job would make the size smaller than `asked`, and one queued twice would make it
  // larger.
  expect([left(), shop.quarn.jobs.size]).toEqual([0, asked]);
});
