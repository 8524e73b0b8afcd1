// A print on a printer, from its sending to its end. Its job, its printer and the log follow it.
import { create } from "@bufbuild/protobuf";
import {
  ChangerSort,
  type CurrentPrint,
  CurrentPrintSchema,
  type Job,
  JobState,
  PrintAction,
  type Printer,
  PrinterStatus,
} from "../../protocol";
import { faultsIn } from "../../rules/printer-errors";
import { UNDER_WAY } from "../beds/bed-states";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { traysAfter } from "../queue/used-trays";
import { found, refusal } from "../refusals";
import { putPlate } from "./build-plates";
import { report } from "./faults";
import { cold, heatedFor, warmed } from "./heat";
import { note } from "./log";
import type { Machine, Run } from "./machines";
import { fullPlate, plateAfter } from "./plate-clear";

/** Seconds a print takes to be sent, and the printer to get ready for it. */
const SENDING = 8;
const PREPARING = 150;
export const BEFORE_PRINTING = SENDING + PREPARING;

/** How often a printer says something when nothing else than its heaters has changed. */
const REPORT_MS = 3000;
/** How often a cool printer at rest says that it is there. */
const REST_MS = 60_000;

type Stage = "sending" | "preparing" | "printing" | "over";

const endOf = (run: Run, stage: Stage) =>
  ({ sending: SENDING, preparing: SENDING + PREPARING })[stage as string] ??
  SENDING + PREPARING + run.seconds;

function stageOf({ done, seconds }: Run): Stage {
  if (done < SENDING) return "sending";
  if (done < SENDING + PREPARING) return "preparing";
  return done < SENDING + PREPARING + seconds ? "printing" : "over";
}

/** Until then its printer knows nothing of it. */
export const isSending = (run: Run) => stageOf(run) === "sending";

const PREPARATIONS = [
  "Homing the axes",
  "Heating the plate",
  "Cleaning the nozzle",
  "Measuring the plate",
];

/**
 * The run as it is now. No stage is skipped, however fast time runs or however long nobody looked:
 * one that is over is told with the time at which it ended, and the next look goes on from there.
 */
function atWork(run: Run, now: number, speed: number): Run {
  if (run.paused) return { ...run, at: now };
  // Nothing that was printed is undone where the computer's clock was set back.
  const done = run.done + (Math.max(0, now - run.at) / 1000) * speed;
  const end = endOf(run, stageOf(run));
  if (done < end) return { ...run, at: now, done };
  return { ...run, at: Math.floor(run.at + ((end - run.done) / speed) * 1000), done: end };
}

/** The same for somebody who changes it at this moment. */
const interrupted = (run: Run, { clock }: Quarn): Run => ({
  ...atWork(run, clock.now(), clock.speed),
  at: clock.now(),
});

/** The run as far as its printer is said to be. */
export function asShown(run: Run, printer: Printer): Run {
  const { status, current } = printer;
  const paused = status === PrinterStatus.PAUSED;
  const isStuck = paused && (run.paused ? run.isStuck : faultsIn(printer).length > 0);
  // Until the printer has a print, it still tells of the one before.
  const told = current?.jobId === run.jobId ? current : undefined;
  const same = !told || told.percent === currentOf(run, told).percent;
  const done = SENDING + PREPARING + (run.seconds * (told?.percent ?? 0)) / 100;
  return { ...run, paused, isStuck: Boolean(isStuck), done: same ? run.done : done };
}

/** From now on work is done at another speed; what is done stays done. */
export function setSpeed(quarn: Quarn, speed: number): void {
  const { clock, machines } = quarn;
  quarn.change(() => {
    for (const machine of machines.list())
      if (machine.run) machines.put({ ...machine, run: interrupted(machine.run, quarn) });
  });
  clock.speed = speed;
}

/** Seconds until the print is over. */
export const secondsLeft = (run: Run) => Math.max(0, endOf(run, "printing") - run.done);

/** How much of it is printed, from 0 to 1. */
const partOf = (run: Run) => Math.max(0, run.done - SENDING - PREPARING) / run.seconds;

function currentOf(run: Run, was: CurrentPrint | undefined): CurrentPrint {
  const stage = stageOf(run);
  const part = partOf(run);
  const step = Math.floor(((run.done - SENDING) / PREPARING) * PREPARATIONS.length);
  return create(CurrentPrintSchema, {
    jobId: run.jobId,
    name: run.name,
    stage: stage === "preparing" ? PREPARATIONS[step] : "Printing",
    percent: Math.min(100, Math.floor(part * 100)),
    remainingMinutes: Math.ceil(secondsLeft(run) / 60),
    layer: stage === "preparing" ? 0 : Math.min(run.layers, 1 + Math.floor(part * run.layers)),
    totalLayers: run.layers,
    check: was?.jobId === run.jobId ? was.check : undefined,
  });
}

function statusOf(run: Run, was: PrinterStatus): PrinterStatus {
  const stage = stageOf(run);
  // Until the file has arrived, the printer knows nothing of the print.
  if (stage === "sending") return was;
  if (run.paused) return PrinterStatus.PAUSED;
  return stage === "preparing" ? PrinterStatus.PREPARING : PrinterStatus.PRINTING;
}

const JOB_STATES: Partial<Record<PrinterStatus, JobState>> = {
  [PrinterStatus.PREPARING]: JobState.PRINTING,
  [PrinterStatus.PRINTING]: JobState.PRINTING,
  [PrinterStatus.PAUSED]: JobState.PAUSED,
};

/** What the printer says of itself, without the time, to tell whether there is news. */
const news = ({ status, current }: Printer) =>
  [status, current?.percent, current?.layer, current?.remainingMinutes, current?.stage].join();

/** A run that has already printed so much. */
export function runAt(
  quarn: Quarn,
  percent: number,
  run: Omit<Run, "done" | "at" | "paused">,
): Run {
  const done = SENDING + PREPARING + (run.seconds * percent) / 100;
  return { ...run, done, at: quarn.clock.now(), paused: false };
}

/** Puts the record of a print on the printer, and begins. */
export function begin(quarn: Quarn, machine: Machine, run: Omit<Run, "done" | "at" | "paused">) {
  const now = quarn.clock.now();
  quarn.machines.put({ ...machine, run: { ...run, done: 0, at: now, paused: false } });
  note(quarn, {
    printerId: machine.id,
    kind: "command",
    text: `sent ${run.name} to it`,
    by: "quarn",
    jobId: run.jobId,
  });
}

const KEEP_AGAIN_MS = 1000;

/** The jobs whose starts are not on the disk yet. */
const heldOf = once(() => new Set<string>());

/** The printer gets nothing of a print before its start is on the disk, however slow that is. */
export async function holdUntilKept(quarn: Quarn, jobId: string): Promise<void> {
  const held = heldOf(quarn);
  held.add(jobId);
  const isKept = () =>
    quarn.records.synced().then(
      () => true,
      () => quarn.isClosed,
    );
  while (!(await isKept())) await new Promise((go) => setTimeout(go, KEEP_AGAIN_MS));
  held.delete(jobId);
}

/** Brings a printer and its print up to now. */
export function follow(quarn: Quarn, machine: Machine): void {
  const printer = quarn.printers.get(machine.id);
  if (!printer || !machine.on || heldOf(quarn).has(machine.run?.jobId ?? "")) return;
  const now = quarn.clock.now();
  const toldAt = Number(printer.updatedAt);
  // Where the clock was set back, nobody knows how long ago that was.
  const since = toldAt > now ? REST_MS : now - toldAt;
  if (!machine.run) {
    const was = printer.temperatures ?? cold();
    const temperatures = warmed(was, (since / 1000) * quarn.clock.speed);
    const cools = temperatures.bed !== was.bed;
    if (since < (cools ? REPORT_MS : REST_MS)) return;
    quarn.printers.put({ ...printer, temperatures, updatedAt: BigInt(now) });
    return;
  }
  const run = atWork(machine.run, now, quarn.clock.speed);
  if (stageOf(run) === "over") {
    end(quarn, { ...machine, run }, JobState.SUCCEEDED, "the printer", "", run.at);
    return;
  }
  // Until the print has arrived, its plate is as clear as the person left it.
  const sending = isSending(run);
  const next = {
    ...printer,
    ...(printer.plateClear && !sending && fullPlate(run.at)),
    status: statusOf(run, printer.status),
    stopped: sending && printer.stopped,
    current: sending ? printer.current : currentOf(run, printer.current),
    homed: true,
  };
  if (news(next) === news(printer) && since < REPORT_MS) return;
  quarn.change(() => {
    quarn.machines.put({ ...machine, run });
    const material = sending ? "" : run.material;
    const heated = heatedFor(printer.temperatures, material);
    next.temperatures = warmed(heated, (since / 1000) * quarn.clock.speed, run.done);
    next.updatedAt = BigInt(now);
    quarn.printers.put(next);
    if (next.status !== printer.status) noteState(quarn, next, run.jobId, run.at);
    followJob(quarn, next, run.at);
  });
}

const WORDS: Partial<Record<PrinterStatus, string>> = {
  [PrinterStatus.PREPARING]: "getting ready to print",
  [PrinterStatus.PRINTING]: "printing",
  [PrinterStatus.PAUSED]: "paused",
  [PrinterStatus.FINISHED]: "finished",
  [PrinterStatus.FAILED]: "the print ended early",
  [PrinterStatus.IDLE]: "idle",
};

function noteState(
  quarn: Quarn,
  { id, status, current }: Printer,
  jobId: string,
  at: number,
): void {
  const name = current?.name ? `: ${current.name}` : "";
  note(quarn, { printerId: id, kind: "state", text: `${WORDS[status]}${name}`, jobId, at });
}

/** The job shows what its printer says of it, one percent at a time. */
function followJob(quarn: Quarn, { status, current }: Printer, at: number): void {
  const job = quarn.jobs.get(current?.jobId ?? "");
  const state = JOB_STATES[status];
  if (!current || !job || !state) return;
  if (job.state === state && job.percent === current.percent) return;
  const { percent, layer, totalLayers } = current;
  const startedAt = job.startedAt || BigInt(at);
  quarn.jobs.put({ ...job, state, percent, layer, totalLayers, startedAt });
}

type Ended = JobState.SUCCEEDED | JobState.FAILED | JobState.CANCELED;

/** The print is over; `failure` says why when it did not succeed. */
export function end(
  quarn: Quarn,
  machine: Machine,
  state: Ended,
  endedBy: string,
  failure: string,
  at = quarn.clock.now(),
): void {
  const { run } = machine;
  const printer = quarn.printers.get(machine.id);
  if (!run || !printer) return;
  quarn.change(() => {
    const { run: _, ...free } = machine;
    quarn.machines.put(free);
    const job = quarn.jobs.get(run.jobId);
    const trays = traysAfter(printer, quarn.beds.get(job?.bedId ?? ""), job?.slice, partOf(run));
    const left = { ...printer, trays, updatedAt: BigInt(quarn.clock.now()) };
    // What has not arrived changes nothing at the printer.
    const next = isSending(run) ? left : after(quarn, left, run, state, at);
    quarn.printers.put(next);
    if (next !== left) {
      noteState(quarn, next, run.jobId, at);
      const { buildPlate, plateClear, plateChanger } = next;
      // The next one of the stack lies there now.
      if (buildPlate && plateClear && plateChanger?.sort === ChangerSort.STACK)
        putPlate(quarn, machine.id, "", 0, plateChanger.name);
    }
    // Where the clock was set back, it may show less than when the print began.
    const endedAt = BigInt(Math.max(at, Number(job?.startedAt ?? 0)));
    const over = { state, endedBy, failure, endedAt };
    if (job) quarn.jobs.put(jobAfter({ ...job, ...over }, next));
  });
}

/**
 * Whoever says that a printer is broken or gone says so of the print that was on it when it was last
 * heard from: nobody else will ever tell how that ended.
 */
export function giveUp(quarn: Quarn, id: string, by: string, why: string): void {
  const machine = quarn.machines.get(id);
  if (machine?.run && quarn.printers.get(id)?.online) return;
  if (machine) end(quarn, machine, JobState.FAILED, by, why);
  const over = { state: JobState.FAILED, endedBy: by, failure: why };
  // Also one whose printer was lost with damaged records.
  for (const job of quarn.jobs.by("printerId", id))
    if (UNDER_WAY.has(job.state))
      quarn.jobs.put({ ...job, ...over, endedAt: BigInt(quarn.clock.now()) });
}

/** The printer with its last print on it, or freed of it. */
function after(quarn: Quarn, printer: Printer, run: Run, state: Ended, at: number): Printer {
  const succeeded = state === JobState.SUCCEEDED;
  const last = currentOf(run, printer.current);
  const cooled = ((quarn.clock.now() - at) / 1000) * quarn.clock.speed;
  return {
    ...printer,
    status: succeeded ? PrinterStatus.FINISHED : PrinterStatus.FAILED,
    stopped: state === JobState.CANCELED,
    current: succeeded
      ? { ...last, percent: 100, layer: last.totalLayers, remainingMinutes: 0 }
      : { ...last, remainingMinutes: 0 },
    temperatures: warmed(heatedFor(printer.temperatures), cooled),
    ...plateAfter(printer, run, succeeded, at),
  };
}

/** The job with what its printer says of it; nothing when the print never came there. */
function jobAfter(job: Job, { current, plateMark: mark }: Printer): Job {
  const startedAt = job.startedAt || job.endedAt;
  if (current?.jobId !== job.id) return { ...job, startedAt };
  const { percent, layer, totalLayers } = current;
  return { ...job, startedAt, percent, layer, totalLayers, plateMark: mark };
}

/**
 * The printer, when it takes commands now; otherwise a refusal that says why not. What it is told to do
 * it does, whether or not that can be written down: a full disk keeps nobody from stopping a print.
 */
export function commanded(quarn: Quarn, id: string): { printer: Printer; machine: Machine } {
  const printer = found(quarn.printers.get(id), "the printer");
  const machine = found(quarn.machines.get(id), "the printer");
  if (!printer.online) throw refusal(`${printer.name} is offline`);
  if (printer.accessCodeRefused)
    throw refusal(`${printer.name} turns away quarn’s access code: type the new one on its page`);
  if (!printer.controlAllowed)
    throw refusal(`${printer.name} does not take commands from quarn yet`);
  quarn.records.cannotRefuse();
  return { printer, machine };
}

const DONE: Record<PrintAction, string> = {
  [PrintAction.UNSPECIFIED]: "",
  [PrintAction.PAUSE]: "paused the print",
  [PrintAction.RESUME]: "resumed the print",
  [PrintAction.STOP]: "stopped the print",
};

/** @param meant the print's job, where another one may have begun since it was asked for */
export function control(
  quarn: Quarn,
  id: string,
  action: PrintAction,
  by: string,
  meant = "",
): void {
  const { broken, online, name } = found(quarn.printers.get(id), "the printer");
  if (action === PrintAction.STOP && !online) {
    if (!broken)
      throw refusal(
        `${name} is offline. If it is broken or gone, mark it broken or remove it: that ends its print.`,
      );
    giveUp(quarn, id, by, broken.note);
    return;
  }
  const { printer, machine } = commanded(quarn, id);
  const { run } = machine;
  if (!run) throw refusal(`${printer.name} has no print on it`);
  if (meant && meant !== run.jobId)
    throw refusal(`That print is over, and ${printer.name} is at another one`);
  if (action === PrintAction.PAUSE && run.paused) throw refusal("The print is paused already");
  if (action === PrintAction.RESUME && !run.paused) throw refusal("The print is not paused");
  if (!DONE[action]) throw refusal("Say what to do with the print");
  quarn.change(() => {
    note(quarn, { printerId: id, kind: "command", text: DONE[action], by, jobId: run.jobId });
    const now = { ...interrupted(run, quarn), isStuck: false };
    // Whoever has it go on or stops it has seen to what held it up.
    if (run.isStuck) report(quarn, printer, []);
    if (action === PrintAction.STOP) {
      end(quarn, { ...machine, run: now }, JobState.CANCELED, by, `stopped by ${by}`);
      return;
    }
    const changed = { ...machine, run: { ...now, paused: action === PrintAction.PAUSE } };
    quarn.machines.put(changed);
    follow(quarn, changed);
  });
}
