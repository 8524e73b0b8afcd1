/*
 * Takes a print through hours of faked time and checks which pictures, looks and questions the
 * watcher leaves behind. The setup writes printer, job and run straight into the tables, and its
 * `pass` moves the clock on and returns the print's files. Tests change a setting or the machine
 * between passes, so the order of those steps decides what the next look finds.
 */
import { setImmediate } from "node:timers/promises";
import { create } from "@bufbuild/protobuf";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  HistoryService,
  JobSchema,
  JobState,
  NotificationService,
  SettingsService,
  Verdict,
} from "../../protocol";
import { expireOld } from "../notices/notifications";
import { printerOf } from "../printers/adding";
import { printers } from "../printers/feature";
import { found } from "../refusals";
import { testQuarn } from "../test-quarn";
import { queue } from "./feature";

const MINUTE = 60_000;

/** A quarn with one long print under way, and what is known of it later. */
async function printing() {
  // `setImmediate` stays real, since `pass` needs it to let pictures finish. `performance` is
  // faked too because the watcher measures its least gap between looks by it.
  vi.useFakeTimers({ toFake: ["setTimeout", "setInterval", "Date", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const { quarn, client } = await testQuarn();
  const machine = found(
    quarn.machines.list().find(({ camera }) => camera),
    "a printer with a camera",
  );
  quarn.printers.put(printerOf(quarn, machine));
  const job = { id: "rack", name: "Rack", state: JobState.PRINTING, printerId: machine.id };
  quarn.jobs.put(create(JobSchema, job));
  const print = {
    jobId: "rack",
    name: "Rack",
    material: "PLA",
    seconds: 1e6,
    layers: 900,
    changer: "",
  };
  // A million seconds of work is over eleven days, so the print does not end by itself during the
  // passes.
  const run = { ...print, done: 0, at: Date.now(), paused: false };
  quarn.machines.put({ ...machine, run });
  const files = () => client(HistoryService).getJob({ id: "rack" });
  const pass = async (minutes: number) => {
    const { frames } = await files();
    const end = Date.now() + minutes * MINUTE;
    // Stops after 200 turns if no picture comes, which is the normal way out of a pass that is too
    // short for a look.
    while (Date.now() < end) await vi.advanceTimersByTimeAsync(MINUTE);
    // Pictures are drawn and written by a clock of their own.
    for (let turn = 0; turn < 200 && (await files()).frames.length === frames.length; turn++)
      await setImmediate();
    return files();
  };
  return { quarn, client, machine, pass };
}

// Looks fall at about minutes 30, 60, 90 and 120, and the passes end at 4, 35, 50, 66, 97 and 128.
// The second picture is therefore the first one judged, and the fourth comes after the key is
// gone.
test("without a key a print is recorded and not looked at; every half hour unless it is told", async () => {
  const { client, pass } = await printing();
  const settings = client(SettingsService);
  await pass(4);
  const unwatched = await pass(31);
  expect([unwatched.frames.length, unwatched.checks]).toEqual([1, []]);
  expect((await pass(15)).frames).toHaveLength(1);

  await settings.setVision({ key: "sk-or-v1-mine" });
  await settings.setVision({ model: "openai/gpt-6-luna" });
  const watched = await pass(16);
  expect(watched.checks).toMatchObject([{ verdict: Verdict.OK, cost: 0.0005 }]);
  // Compared again at the end: neither the refused look, which cost nothing, nor clearing the key
  // may change these sums.
  const spent = { looksMonth: 1, spentMonth: 0.0005, spentTotal: 0.0005 };
  expect((await settings.getSettings({})).vision).toMatchObject(spent);

  await settings.setVision({ key: "a mistyped one" });
  const refused = await pass(31);
  expect(refused.checks[1]).toMatchObject({ verdict: Verdict.UNSPECIFIED, cost: 0 });
  await settings.setVision({ clearKey: true });
  const forgotten = await pass(31);
  expect([forgotten.frames.length, forgotten.checks.length]).toEqual([4, 2]);
  expect((await settings.getSettings({})).vision).toMatchObject(spent);
});

test("a print that looks to be failing is asked about, once", async () => {
  const { quarn, client, machine, pass } = await printing();
  await client(SettingsService).setVision({ key: "sk-or-v1-mine" });
  await pass(4);
  // Read anew, because the setup's `machine` was taken before its run was put. `isLoose` is what
  // makes the look's verdict FAILING.
  const now = quarn.machines.get(machine.id);
  if (now?.run) quarn.machines.put({ ...now, run: { ...now.run, isLoose: true } });
  await pass(31);
  const notices = client(NotificationService);
  const [asked] = (await notices.listNotifications({})).notifications;
  expect(asked).toMatchObject({ kind: "question", title: "Rack looks to be failing" });
  await notices.answerNotification({ id: asked?.id ?? "", choice: "keep", device: "Here" });
  // The print still fails, but an earlier check was already alerted, so this one is recorded
  // without a second notice.
  const { checks } = await pass(31);
  expect(checks.map(({ verdict, alerted, answer }) => [verdict, alerted, answer])).toEqual([
    [Verdict.FAILING, true, "keep"],
    [Verdict.FAILING, false, ""],
  ]);
  expect((await notices.listNotifications({})).notifications).toHaveLength(1);
});

test("that a print looked to be failing is asked until it is over, and stays as news", async () => {
  for (const [state, told] of [
    ["JOB_STATE_SUCCEEDED", "open update: Rack looked to be failing"],
    ["JOB_STATE_FAILED", "withdrawn question: Rack looks to be failing"],
  ]) {
    const { quarn, client, machine, pass } = await printing();
    await client(SettingsService).setVision({ key: "sk-or-v1-mine" });
    await pass(4);
    printers.controls?.(quarn).printer?.(machine.id, { set: { isLoose: true } });
    await pass(31);
    const [asked] = quarn.notifications.list();
    const now = () => quarn.notifications.get(asked?.id ?? "");
    // Only the date jumps two days; no timers run, so `expireOld` is called by hand and must leave
    // the question open.
    vi.setSystemTime(Date.now() + 48 * 60 * MINUTE);
    expireOld(quarn);
    expect(now()?.state).toBe("open");
    queue.controls?.(quarn).job?.("rack", { set: { state } });
    const { title, kind, pictureSha256 } = now() ?? {};
    expect(`${now()?.state} ${kind}: ${title}`).toBe(told);
    expect(pictureSha256).toEqual(asked?.pictureSha256);
    // However the print ended, the check itself records that nobody answered.
    expect((await pass(1)).checks.find(({ alerted }) => alerted)?.answer).toBe("expired");
  }
});
