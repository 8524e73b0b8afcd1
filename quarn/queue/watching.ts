// While a print runs, its camera pictures are kept and looked at; afterwards there is a film of it.
import { randomBytes } from "node:crypto";
import { create } from "@bufbuild/protobuf";
import {
  JobCheckSchema,
  JobFrameSchema,
  JobState,
  PrintCheckSchema,
  type SliceSummary,
  type Timelapse,
  TimelapseSchema,
  Verdict,
} from "../../protocol";
import { isOpen, noteAnswer, notify, withdraw } from "../notices/notifications";
import { cameraPicture, growing } from "../printers/camera";
import type { Machine, Run } from "../printers/machines";
import type { Quarn } from "../quarn";
import { checkEvery, watcher } from "../settings/settings";
import { ANSWERS, costOf, countLook, LOOKS_FAILING, LOOKS_FINE, spending } from "./looks";
import { filesOf } from "./prints-kept";
import { film } from "./timelapse";

/** However fast time runs, a picture takes a moment. */
const LEAST_MS = 1500;

/** When each print was last looked at, in seconds of its own work and by a clock that nobody sets. */
type Looked = Map<string, { done: number; at: number }>;

async function look(quarn: Quarn, { id, run }: Machine, layer: number, percent: number) {
  const picture = await cameraPicture(quarn, id);
  const job = quarn.jobs.get(run?.jobId ?? "");
  if (!picture || !job) return;
  const sha256 = await quarn.blobs.put(picture);
  quarn.change(() => {
    const printer = quarn.printers.get(id);
    if (printer?.current?.jobId !== job.id) return;
    const at = BigInt(quarn.clock.now());
    const frame = create(JobFrameSchema, { sha256, at, layer, percent });
    const files = filesOf(quarn);
    const by = watcher(quarn, spending(quarn).spentTotal);
    if (!by) {
      files.addPicture(job.id, frame);
      return;
    }
    const judged = by.problem
      ? { verdict: Verdict.UNSPECIFIED, reason: by.problem }
      : { ...judge(quarn, id, percent), cost: costOf(by.model), frameSha256: sha256 };
    const isFailing = judged.verdict === Verdict.FAILING;
    // Whoever was asked once about a print has decided about it.
    const alerted = isFailing && !files.seenOf(job.id).checks.some((check) => check.alerted);
    const check = create(JobCheckSchema, {
      id: randomBytes(6).toString("hex"),
      at,
      ...judged,
      alerted,
      expectedSha256: job.slice?.thumbnailSha256,
      layer,
    });
    files.addPicture(job.id, frame, check);
    countLook(quarn, check);
    const seen = create(PrintCheckSchema, judged);
    quarn.printers.put({ ...printer, current: { ...printer.current, check: seen } });
    if (!alerted) return;
    notify(quarn, {
      id: `quarn-check-${check.id}`,
      title: `${job.name} looks to be failing`,
      body: `${check.reason}\nIt goes on printing until you say otherwise.`,
      choices: ANSWERS,
      urgent: true,
      printerId: id,
      pictureSha256: [sha256],
    });
  });
}

/** Once a print is over, an answer to what was asked about it would act on the next one. */
function closeQuestion(quarn: Quarn, { jobId, name }: Run): void {
  const asked = filesOf(quarn)
    .seenOf(jobId)
    .checks.find(({ alerted }) => alerted);
  const notice = quarn.notifications.get(`quarn-check-${asked?.id}`);
  if (!asked || !notice || !isOpen(notice)) return;
  noteAnswer(quarn, notice.id, { answer: "expired" });
  if (quarn.jobs.get(jobId)?.state !== JobState.SUCCEEDED) {
    withdraw(quarn, ({ id }) => id === notice.id);
    return;
  }
  // Nothing else tells that what was printed may be no good.
  quarn.notifications.put({
    ...notice,
    ...{ kind: "update", choices: [], urgent: false, seenAt: 0n },
    title: `${name} looked to be failing`,
    body: `${asked.reason}\nNobody answered, and it was printed to its end.`,
  });
}

/** What the vision model sees: here it knows how the print really goes. */
function judge(quarn: Quarn, printerId: string, percent: number) {
  if (quarn.machines.get(printerId)?.run?.isLoose)
    return { verdict: Verdict.FAILING, reason: LOOKS_FAILING };
  return { verdict: Verdict.OK, reason: LOOKS_FINE[percent % LOOKS_FINE.length] };
}

/** The film the printer recorded, from the first layer to the last that it printed. */
export async function filmOf(
  quarn: Quarn,
  slice: SliceSummary,
  name: string,
  percent: number,
): Promise<Timelapse> {
  const size = { width: 160, height: 90 };
  const frames = await growing(quarn, slice, { count: 16, ...size, done: percent / 100 });
  const bytes = film(size.width, size.height, frames);
  return create(TimelapseSchema, {
    sha256: await quarn.blobs.put(bytes),
    name: `${name}.avi`,
    size: BigInt(bytes.length),
    printerPath: `/timelapse/${name}.avi`,
  });
}

/** What is left to do for a print that is over. */
async function record(quarn: Quarn, jobId: string): Promise<void> {
  const files = filesOf(quarn);
  files.keepSeen(files.seenOf(jobId));
  const job = quarn.jobs.get(jobId);
  if (!job?.slice || !job.percent) return;
  const timelapse = await filmOf(quarn, job.slice, job.name, job.percent);
  const now = quarn.jobs.get(jobId);
  if (now) quarn.jobs.put({ ...now, timelapse });
}

export function watchPrints(quarn: Quarn): void {
  const looked: Looked = new Map();
  const complain = (error: unknown) => quarn.isClosed || console.error(`watching: ${error}`);
  const watch = () => {
    const running = new Set<string>();
    for (const machine of quarn.machines.list()) {
      const { id, run } = machine;
      const printer = quarn.printers.get(id);
      if (!run?.jobId || !printer) continue;
      running.add(run.jobId);
      const job = quarn.jobs.get(run.jobId);
      const last = looked.get(run.jobId) ?? { done: run.done, at: performance.now() };
      looked.set(run.jobId, last);
      const { layer = 0, percent = 0 } = printer.current ?? {};
      const isDue =
        run.done - last.done >= checkEvery(quarn) && performance.now() - last.at >= LEAST_MS;
      if (job?.state !== JobState.PRINTING || !layer || !isDue) continue;
      looked.set(run.jobId, { done: run.done, at: performance.now() });
      look(quarn, machine, layer, percent).catch(complain);
    }
    for (const jobId of looked.keys()) {
      if (running.has(jobId)) continue;
      looked.delete(jobId);
      record(quarn, jobId).catch(complain);
    }
  };
  quarn.records.follow((touched) => {
    for (const { now, was } of touched.of(quarn.machines))
      if (was?.run && now && !now.run) closeQuestion(quarn, was.run);
  });
  // What ended while this program was not running has its film too.
  watch();
  quarn.every(1000, watch);
}
