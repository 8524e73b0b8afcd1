import { randomBytes } from "node:crypto";
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { type JobCheck, type Notification, NotificationSchema, PrintAction } from "../../protocol";
import { once } from "../once";
import { faultWords } from "../printers/faults";
import { setPlateClear } from "../printers/plate-clear";
import { control } from "../printers/prints";
import type { Quarn } from "../quarn";
import { filesOf } from "../queue/prints-kept";
import { markFailed } from "../queue/queue";
import { found, refusal } from "../refusals";
import { sendingOf } from "./sending";

/** A question nobody answers stops waiting after this long. */
const EXPIRES_MS = 24 * 3_600_000;

/** News closes so long after it was seen, or made when nobody looks. */
const NEWS_SEEN_MS = 24 * 3_600_000;
const NEWS_MS = 7 * 24 * 3_600_000;

const KEPT = 200;

/** Asked about a look at the camera, by whose id it goes on. */
const CHECK = /^quarn-check-/;

/** Of a print under way, or a printer that waits for its person: it stays for as long as that does. */
const WAITS = /^quarn-(?:check|pause|ended)-/;

export const isOpen = ({ state }: Notification) => state === "open";

/** Tells or asks the person something. */
export function notify(quarn: Quarn, init: MessageInitShape<typeof NotificationSchema>) {
  const notice = create(NotificationSchema, init);
  notice.id ||= randomBytes(6).toString("hex");
  notice.kind ||= notice.choices.length > 0 ? "question" : "update";
  notice.state ||= "open";
  notice.createdAt ||= BigInt(quarn.clock.now());
  return quarn.change(() => {
    for (const old of listed(quarn).slice(KEPT))
      if (!isOpen(old)) quarn.notifications.delete(old.id);
    sendingOf(quarn).add(notice.id);
    return quarn.notifications.put(notice);
  });
}

const rank = ({ state, kind }: Notification) => (state !== "open" ? 2 : kind === "update" ? 1 : 0);

const changedAt = ({ createdAt, closedAt }: Notification) => closedAt || createdAt;

/** What waits for an answer, then open news, then what is closed: the newest of each first. */
export const listed = (quarn: Quarn): Notification[] =>
  quarn.notifications
    .list()
    .sort((a, b) => rank(a) - rank(b) || Number(changedAt(b) - changedAt(a)));

/** Takes back the open notifications that are of no use any more. */
export function withdraw(quarn: Quarn, isOver: (notice: Notification) => boolean): void {
  const closedAt = BigInt(quarn.clock.now());
  for (const notice of quarn.notifications.list())
    if (isOpen(notice) && isOver(notice))
      quarn.notifications.put({ ...notice, state: "withdrawn", closedAt });
}

/** Closes an open notification with the answer that a person has given by doing it, if it offers that. */
export function settle(quarn: Quarn, id: string, answer: string): void {
  const notice = quarn.notifications.get(id);
  if (!notice || !isOpen(notice) || !notice.choices.some((offered) => offered.id === answer))
    return;
  const closedAt = BigInt(quarn.clock.now());
  quarn.notifications.put({ ...notice, state: "answered", answer, closedAt });
}

/** The questions of which an answer is being followed, which takes a while: another comes too late. */
export const answersFollowed = once(() => new Set<string>());

/** The open question that this choice answers. */
export function question(quarn: Quarn, id: string, choice: string): Notification {
  const notice = found(quarn.notifications.get(id), "the notification");
  if (!isOpen(notice) || answersFollowed(quarn).has(id)) throw refusal("This was answered already");
  if (!notice.choices.some((offered) => offered.id === choice))
    throw refusal("That is not one of the answers");
  return notice;
}

/** Does what the chosen answer says; when that cannot be done, the question stays open. */
export function answer(quarn: Quarn, id: string, choice: string, device: string, by: string): void {
  const notice = question(quarn, id, choice);
  act(quarn, notice, choice, by);
  noteAnswer(quarn, id, { answer: choice, answeredBy: by, answeredAt: BigInt(quarn.clock.now()) });
  const closedAt = BigInt(quarn.clock.now());
  const closed = { state: "answered", answer: choice, answeredOn: device, closedAt };
  quarn.notifications.put({ ...notice, ...closed });
}

const ACTIONS: Record<string, PrintAction> = {
  pause: PrintAction.PAUSE,
  resume: PrintAction.RESUME,
  stop: PrintAction.STOP,
};

function act(quarn: Quarn, notice: Notification, choice: string, by: string): void {
  const { printerId } = notice;
  if (!printerId) return;
  const action = ACTIONS[choice];
  if (action) control(quarn, printerId, action, by);
  if (choice === "again" || choice === "handled-again") printAgain(quarn, notice, by);
  if (choice === "handled" || choice === "handled-again")
    setPlateClear(quarn, { printerId, clear: true, note: "" }, by);
}

/** Stops the print that was asked about, unless it is over, and queues it once more. */
function printAgain(quarn: Quarn, { printerId, body }: Notification, by: string): void {
  const run = quarn.machines.get(printerId)?.run;
  const printer = found(quarn.printers.get(printerId), "the printer");
  const jobId = run?.jobId ?? printer.current?.jobId ?? "";
  const [seen = ""] = body.split("\n");
  const why = run?.isStuck ? faultWords(printer) : seen;
  if (run) control(quarn, printerId, PrintAction.STOP, by);
  // What is over says itself why it failed.
  if (!markFailed(quarn, jobId, run ? why : "", true, by))
    throw refusal("Its bed is gone or empty: it cannot be printed again");
}

/** The look at the camera that asked keeps what was answered. */
export function noteAnswer(quarn: Quarn, id: string, answered: Partial<JobCheck>): void {
  if (!CHECK.test(id)) return;
  const checkId = id.replace(CHECK, "");
  const files = filesOf(quarn);
  const prints = quarn.jobs
    .by("printerId", quarn.notifications.get(id)?.printerId ?? "")
    .sort((a, b) => Number(b.startedAt - a.startedAt));
  for (const job of prints) {
    const seen = files.seenOf(job.id);
    if (!seen.checks.some((check) => check.id === checkId)) continue;
    const checks = seen.checks.map((it) => (it.id === checkId ? { ...it, ...answered } : it));
    files.keepSeen({ ...seen, checks });
    return;
  }
}

export function see(quarn: Quarn, ids: readonly string[]): void {
  const seenAt = BigInt(quarn.clock.now());
  for (const id of ids) {
    const notice = quarn.notifications.get(id);
    if (notice && !notice.seenAt) quarn.notifications.put({ ...notice, seenAt });
  }
}

const isOldNews = ({ kind, seenAt, createdAt }: Notification, now: number) =>
  kind === "update" &&
  (now - Number(createdAt) > NEWS_MS || (seenAt > 0n && now - Number(seenAt) > NEWS_SEEN_MS));

export function expireOld(quarn: Quarn): void {
  const now = quarn.clock.now();
  quarn.change(() => {
    withdraw(quarn, (notice) => isOldNews(notice, now));
    for (const notice of quarn.notifications.list()) {
      if (!isOpen(notice) || notice.kind === "update" || WAITS.test(notice.id)) continue;
      if (now - Number(notice.createdAt) < EXPIRES_MS) continue;
      quarn.notifications.put({ ...notice, state: "expired", closedAt: BigInt(now) });
    }
  });
}
