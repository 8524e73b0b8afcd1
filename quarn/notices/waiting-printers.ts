// A printer that waits for its person says so, and takes that back once it waits no more.
import { randomBytes } from "node:crypto";
import { create, equals } from "@bufbuild/protobuf";
import { type Bed, type Printer, PrinterStatus, type Slice, SliceSchema } from "../../protocol";
import { once } from "../once";
import { cameraPicture } from "../printers/camera";
import { blockingFaults, faultWords } from "../printers/faults";
import type { Quarn } from "../quarn";
import { filesOf } from "../queue/prints-kept";
import { plain } from "../table";
import { isOpen, notify, settle, withdraw } from "./notifications";

/** What a printer waits with: a print that stands still, one that failed, or one that is done. */
type Wait = "pause" | "failed" | "done";

function waitOf(quarn: Quarn, { id, status, stopped, plateClear, plateMark }: Printer) {
  // Whoever paused a print or said that a plate is full knows it.
  if (status === PrinterStatus.PAUSED)
    return quarn.machines.get(id)?.run?.isStuck ? "pause" : undefined;
  if (plateClear || plateMark?.how !== "print") return undefined;
  if (status === PrinterStatus.FAILED) return stopped ? undefined : "failed";
  return status === PrinterStatus.FINISHED ? "done" : undefined;
}

const RESUME = { id: "resume", label: "Resume" };
const STOP = { id: "stop", label: "Stop it" };
const STOP_AGAIN = { id: "again", label: "Stop it, print again" };
const AGAIN = { id: "again", label: "Print again" };
const CLEARED = { id: "handled", label: "Cleared" };
const CLEARED_AGAIN = { id: "handled-again", label: "Cleared, print again" };
const AGAINS = new Set([AGAIN.id, CLEARED_AGAIN.id]);

function wordsOf(quarn: Quarn, printer: Printer, wait: Wait) {
  const { name: where, current, controlAllowed, plateChanger } = printer;
  const job = quarn.jobs.get(current?.jobId ?? "");
  const name = current?.name || "a part";
  const hasBed = Boolean(quarn.beds.get(job?.bedId ?? "")?.items.length);
  if (wait === "done") {
    // The next print waits for that as well.
    const errors = blockingFaults(printer);
    const fault = errors.length ? `${faultWords({ errors })} ` : "";
    const plate = plateChanger?.askedToLoad
      ? "Its stack of plates is empty: load some, and say on its page how many."
      : "Its plate waits to be cleared for the next print.";
    return {
      kind: "question",
      title: `${where} has printed ${name}`,
      body: fault + plate,
      choices: [CLEARED],
    };
  }
  if (wait === "failed")
    return {
      kind: "question",
      title: `${where} failed to print ${name}`,
      body: `${job?.failure.replace(/\.$/, "") || "The printer does not say why"}. Clear its plate for the next print.`,
      choices: hasBed ? [CLEARED_AGAIN, CLEARED, AGAIN] : [CLEARED],
    };
  const choices = hasBed ? [RESUME, STOP, STOP_AGAIN] : [RESUME, STOP];
  return {
    kind: "question",
    title: `${where} paused ${name}`,
    body: `${faultWords(printer)} Once you resume it, it goes on where it stopped.`,
    choices: controlAllowed ? choices : [],
  };
}

const ENDED = /^quarn-ended-/;

interface Told {
  id: string;
  about: string;
  notice: string;
}

/** By printer, what it waits with, and the notice that says so. */
const toldOf = once((quarn) => quarn.records.table("printers that wait", plain<Told>()));

const CHANGED = " Its bed was changed since that print began, and prints again as it is now.";

/** What a slice comes to, whenever it was made: a change that was taken back is none. */
function contentsOf({ settings, summary, warning, objects, instances }: Slice): Slice {
  const own = { settings: settings && { ...settings, partGap: 0 }, summary, warning };
  return create(SliceSchema, { ...own, objects, instances });
}

/** A bed prints something else by now than one of its slices. */
function isOtherThan(quarn: Quarn, { stale, sliceId }: Bed, printed: string): boolean {
  if (stale || sliceId === printed) return stale;
  const [was, now] = [quarn.slices.get(printed), quarn.slices.get(sliceId)];
  return !was || !now || !equals(SliceSchema, contentsOf(was), contentsOf(now));
}

/** While a notice offers to print again, it says whether that would be what was printed. */
function tellChange(quarn: Quarn, { id, notice }: Told): void {
  const asked = quarn.notifications.get(notice);
  if (!asked || !isOpen(asked) || !asked.choices.some((choice) => AGAINS.has(choice.id))) return;
  const jobId = quarn.printers.get(id)?.current?.jobId ?? "";
  const bed = quarn.beds.get(quarn.jobs.get(jobId)?.bedId ?? "");
  const printed = filesOf(quarn).of(jobId).slice?.id;
  const isChanged = bed?.items.length && printed && isOtherThan(quarn, bed, printed);
  const body = asked.body.replace(CHANGED, "") + (isChanged ? CHANGED : "");
  if (body !== asked.body) quarn.notifications.put({ ...asked, body });
}

/** Has a printer say what it waits with, if it has not yet. Gives the wait for the picture to that. */
export function tellWait(quarn: Quarn, printerId: string): Promise<void> | undefined {
  const printer = quarn.printers.get(printerId);
  const wait = printer && waitOf(quarn, printer);
  const { jobId = "" } = printer?.current ?? {};
  const about = wait ? `${wait} ${jobId}` : "";
  const told = toldOf(quarn).get(printerId);
  if (about === (told?.about ?? "")) return undefined;
  if (told) {
    const { plateClear, plateMark } = printer ?? {};
    // Whoever cleared the plate elsewhere has done what the notice asks.
    if (plateClear && plateMark?.how === "hand") settle(quarn, told.notice, CLEARED.id);
    withdraw(quarn, ({ id }) => id === told.notice);
    toldOf(quarn).delete(printerId);
  }
  if (!wait) return undefined;
  const { frames } = filesOf(quarn).seenOf(jobId);
  const { id } = notify(quarn, {
    id: `quarn-${wait === "pause" ? "pause" : "ended"}-${randomBytes(6).toString("hex")}`,
    ...wordsOf(quarn, printer, wait),
    printerId,
    // News stay short, so that what is asked stands out among them.
    pictureSha256: wait === "done" ? [] : frames.slice(-1).map(({ sha256 }) => sha256),
    // It may have ended while this program was not running.
    createdAt: wait === "pause" ? 0n : printer.plateChangedAt,
  });
  tellChange(quarn, toldOf(quarn).put({ id: printerId, about, notice: id }));
  if (wait === "done") return undefined;
  return addPicture(quarn, id, printerId).catch((error: unknown) => {
    if (!quarn.isClosed) console.error(`a notice has no picture: ${error}`);
  });
}

/** What the camera sees by now, in place of the last picture that was kept. */
async function addPicture(quarn: Quarn, id: string, printerId: string): Promise<void> {
  const picture = await cameraPicture(quarn, printerId);
  if (!picture || quarn.isClosed) return;
  const sha256 = await quarn.blobs.put(picture);
  const notice = quarn.notifications.get(id);
  if (notice && isOpen(notice)) quarn.notifications.put({ ...notice, pictureSha256: [sha256] });
}

export function followWaits(quarn: Quarn): void {
  quarn.records.follow((touched) => {
    if (quarn.isResting) return;
    for (const { now, was } of touched.of(quarn.printers)) {
      const printerId = now?.id ?? was?.id ?? "";
      void tellWait(quarn, printerId);
      // Whoever mended a printer has seen what ended there.
      if (was?.broken && !now?.broken)
        withdraw(quarn, (notice) => notice.printerId === printerId && ENDED.test(notice.id));
    }
    if (touched.has("beds")) for (const told of toldOf(quarn).list()) tellChange(quarn, told);
  });
  quarn.change(() => {
    for (const { id } of quarn.printers.list()) void tellWait(quarn, id);
  });
}
