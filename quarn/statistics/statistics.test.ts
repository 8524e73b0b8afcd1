/*
 * Checks the statistics of a quarn against sums made separately from the same jobs. A generated
 * year goes through statistics and then through the functions of the settings page, while three
 * small cases with one printer pin down the hours of single states. Every test fakes the date
 * before it builds its quarn, since prints, log lines and the end of the period are all counted
 * back from that moment.
 */
import { create } from "@bufbuild/protobuf";
import { expect, onTestFinished, test, vi } from "vitest";
import { totals } from "../../pages/settings/statistics/figures";
import { overTime } from "../../pages/settings/statistics/over-time";
import { linesOf } from "../../pages/settings/statistics/printer-lines";
import {
  colorUses,
  errorRows,
  lengthBins,
  materialUses,
  weekGrid,
} from "../../pages/settings/statistics/tallies";
import { type Job, JobSchema, JobState, PrinterSchema } from "../../protocol";
import { note } from "../printers/log";
import { Quarn } from "../quarn";
import { testFolder } from "../test-quarn";
import { noteHour } from "./hours-on";
import { statistics } from "./statistics";

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const sum = (numbers: number[]) => numbers.reduce((a, b) => a + b, 0);

/** A year of prints on twelve printers, some of them through the night, one still running. */
function fillYear(quarn: Quarn, now: number): void {
  for (let printer = 0; printer < 12; printer++) {
    const printerId = `00M00A2A05003${printer + 10}`;
    quarn.printers.put(create(PrinterSchema, { id: printerId, name: `Printer ${printer}` }));
    // Printers begin 37 minutes apart, the first exactly 365 days ago, which sets the start of a
    // period asked for with 0.
    let start = now - 365 * 24 * HOUR + printer * 37 * MINUTE;
    for (let n = printer; start < now; n++) {
      const end = start + (20 + ((n * 97) % 700)) * MINUTE;
      // Where n % 9 is 0 a print fails, at 1 it is canceled, and the other seven fall through to
      // success.
      const state = [JobState.FAILED, JobState.CANCELED][n % 9] ?? JobState.SUCCEEDED;
      const filaments = [{ material: n % 4 ? "PLA" : "PETG", color: "#000000", grams: n % 50 }];
      quarn.jobs.put(
        create(JobSchema, {
          id: `${printer}-${n}`,
          printerId,
          queuedAt: BigInt(start - (n % 7) * HOUR),
          startedAt: BigInt(start),
          endedAt: BigInt(end < now ? end : 0),
          state: end < now ? state : JobState.PRINTING,
          percent: end < now && state === JobState.SUCCEEDED ? 100 : 40,
          failure: state === JobState.FAILED ? `Fault ${n % 4}` : "",
          endedBy: "the printer",
          external: n % 11 === 0,
          slice: { filaments },
        }),
      );
      start = end + (5 + ((n * 53) % 900)) * MINUTE;
    }
  }
}

test("what the pages tell of a year is what the prints themselves add up to", () => {
  const now = Date.parse("2026-11-15T09:30Z");
  vi.useFakeTimers({ toFake: ["Date"], now });
  onTestFinished(() => void vi.useRealTimers());
  const quarn = new Quarn(testFolder());
  onTestFinished(() => quarn.close());
  fillYear(quarn, now);
  // The zeros ask for everything from the first print until now, which is on a full minute, so
  // rounding the end down cuts nothing off.
  const { printers, dayStarts } = statistics(quarn, 0, 0, "Europe/Berlin");
  const jobs = quarn.jobs.list().filter((job) => job.printerId && job.startedAt);
  const ended = jobs.filter(({ endedAt }) => endedAt);
  const finished = ended.filter(({ state }) => state === JobState.SUCCEEDED);
  const lengthOf = (job: Job) => (Number(job.endedAt) || now) - Number(job.startedAt);
  const within = (from: number, to: number) =>
    sum(
      jobs.map((job) => {
        const start = Number(job.startedAt);
        return Math.max(0, Math.min(start + lengthOf(job), to) - Math.max(start, from));
      }),
    );

  const all = totals(printers);
  const { printing, paused } = all.time;
  // 365 days back, with both the first and the last date counted, touch 366 days.
  expect([printers.length, dayStarts.length]).toEqual([12, 366]);
  expect([all.ended, all.finished]).toEqual([ended.length, finished.length]);
  expect(printing + paused).toBe(sum(jobs.map(lengthOf)));
  // A precision of -1 allows a difference of less than 5 seconds, and 0 one of less than half a
  // second.
  expect(all.longestSeconds).toBeCloseTo(Math.max(...finished.map(lengthOf)) / 1000, -1);
  expect(all.averageSeconds).toBeCloseTo(sum(finished.map(lengthOf)) / finished.length / 1000, 0);
  const own = jobs.filter(({ external }) => !external);
  const waits = own.map(({ startedAt, queuedAt }) => Number(startedAt - queuedAt));
  expect(all.queueWaitMs).toBeCloseTo(sum(waits) / waits.length, 3);

  // A day of 25 hours, with prints that began the evening before and end the morning after.
  const [from, to] = ["2026-10-24T22:00Z", "2026-10-25T23:00Z"].map(Date.parse) as [number, number];
  const day = dayStarts.indexOf(BigInt(from));
  const [stretch] = overTime(printers, [{ first: day, last: day }]);
  // Paused time is split off from printing in statsOf, so it comes off the overlap as well.
  const held = sum(printers.map(({ timeByDay }) => Number(timeByDay[day]?.pausedMs)));
  expect(dayStarts[day + 1]).toBe(BigInt(to));
  expect(stretch?.printing).toBe(within(from, to) - held);
  expect(stretch?.ended).toBe(
    ended.filter(({ endedAt }) => Number(endedAt) >= from && Number(endedAt) < to).length,
  );

  // Bin 3 takes lengths from 2 hours up to but not including 4, after rounding to seconds as
  // statsOf does.
  const twoToFour = finished.filter((job) => {
    const seconds = Math.round(lengthOf(job) / 1000);
    return seconds >= 7200 && seconds < 14_400;
  });
  expect(lengthBins(printers.flatMap((one) => one.finishedSeconds))[3]).toBe(twoToFour.length);

  // Mondays from 10 to 11, by the clock in Berlin.
  const clock = new Intl.DateTimeFormat("en-US", {
    weekday: "long",
    hour: "numeric",
    hourCycle: "h23",
    timeZone: "Europe/Berlin",
  });
  const first = Number(dayStarts[0]);
  // Berlin is whole hours away from UTC, so steps of an hour from a midnight there stay on its
  // full hours over both clock changes.
  const hours = Array.from({ length: Math.ceil((now - first) / HOUR) }, (_, i) => first + i * HOUR);
  const mondays = hours.filter((hour) => clock.format(hour) === "Monday, 10");
  // Were the formatted text to read otherwise, the list would be empty and the next check would
  // compare with a sum of 0.
  expect(mondays.length).toBeGreaterThan(50);
  // The grid begins with Monday, while printingByHour begins with Sunday and holds this hour at 24
  // + 10 = 34.
  expect(weekGrid(printers)[0]?.[10]).toBe(
    sum(mondays.map((hour) => within(hour, Math.min(now, hour + HOUR)))),
  );

  // Prints that did not succeed count by their percent: 30 grams at 40 percent are 12. One still
  // running is not in it yet.
  const used = sum(
    ended.flatMap(({ state, percent, slice }) =>
      (slice?.filaments ?? [])
        .filter(({ unused }) => !unused)
        .map(({ grams }) => grams * (state === JobState.SUCCEEDED ? 1 : percent / 100)),
    ),
  );
  const materials = materialUses(colorUses(printers));
  expect(sum(materials.map(({ grams }) => grams))).toBeCloseTo(used, 3);
  expect(all.grams).toBeCloseTo(used, 3);

  const [worst] = errorRows(printers);
  const reported = ended.filter(
    ({ failure, state }) => state === JobState.FAILED && failure === worst?.text,
  );
  expect(worst?.count).toBe(reported.length);

  const lines = linesOf(printers).map(({ all }) => all.ended);
  expect(sum(lines)).toBe(2 * ended.length);
});

/** A quarn with one printer, at a moment. */
function oneQuarn(moment: string) {
  const now = Date.parse(moment);
  vi.useFakeTimers({ toFake: ["Date"], now });
  onTestFinished(() => void vi.useRealTimers());
  const quarn = new Quarn(testFolder());
  onTestFinished(() => quarn.close());
  const printerId = "00M00A2A0500310";
  // This reading must not reach the average, which statsOf takes from the log alone.
  quarn.printers.put(create(PrinterSchema, { id: printerId, name: "Rowan", wifiDbm: -90 }));
  return { quarn, now, printerId };
}

test("a week is seven days, and tells of what was seen, not of what people say or may have done", () => {
  const { quarn, now, printerId } = oneQuarn("2026-11-15T09:30Z");
  const ended = (from: number, to: number, state: JobState, endedBy: string, failure = "") => {
    const [startedAt, endedAt] = [from, to].map((hours) => BigInt(now - hours * HOUR));
    const about = { id: `${from}`, printerId, state, endedBy, failure };
    quarn.jobs.put(create(JobSchema, { ...about, startedAt, endedAt, external: true }));
  };
  ended(100, 80, JobState.SUCCEEDED, "the printer");
  ended(20, 18, JobState.FAILED, "the printer", "The nozzle clogged");
  ended(17, 16, JobState.FAILED, "ida", "ugly");
  // The two within the week average -55. The one from 400 hours ago is too old for that, but it
  // shows that the printer was known before the week began, without which the first 54.5 hours
  // would be unrecorded.
  for (const [hours, dbm] of [
    [3, -50],
    [2, -60],
    [400, -10],
  ] as const)
    note(quarn, { printerId, kind: "reading", text: `Wi-Fi ${dbm} dBm`, at: now - hours * HOUR });

  // Stopped on its way, a print leaves nothing on the plate.
  ended(14, 14, JobState.CANCELED, "ida");
  // Cleared after an hour, and for another taken for full by mistake.
  for (const [hours, is] of [
    [15, "clear"],
    [9, "not clear: oh"],
    [8, "clear"],
  ] as const)
    note(quarn, { printerId, kind: "plate", text: `plate marked ${is}`, at: now - hours * HOUR });

  // The start lies in the middle of a day, so wholeDayFrom moves it to the next midnight in
  // Berlin.
  const { printers, dayStarts } = statistics(quarn, now - 7 * 24 * HOUR, 0, "Europe/Berlin");
  expect([dayStarts.length, Number(dayStarts[0])]).toEqual([7, Date.parse("2026-11-08T23:00Z")]);
  // The first plate lies there until the next print, 80 - 20 hours. The last one waits 16 - 15 and
  // again 9 - 8 hours, told as one sum.
  expect(printers[0]?.plateWaitsMs.map((ms) => Number(ms) / HOUR)).toEqual([60, 1, 2]);
  expect(printers[0]?.errors).toMatchObject([{ text: "The nozzle clogged", count: 1 }]);
  expect(totals(printers).signal).toBe(-55);
  expect(totals(printers).time.unrecorded).toBe(0);
});

test("a printer that cannot be reached prints on, and is offline only where it had nothing to do", () => {
  const { quarn, now, printerId } = oneQuarn("2026-11-15T21:00Z");
  const at = (hours: number) => now - hours * HOUR;
  const times = { startedAt: BigInt(at(20)), endedAt: BigInt(at(10)) };
  // Cleared at the very end, the plate waits no time; otherwise the ten hours after the print
  // would all be waiting.
  const plateMark = { clear: true, at: times.endedAt };
  const state = JobState.SUCCEEDED;
  quarn.jobs.put(create(JobSchema, { id: "rack", printerId, state, ...times, plateMark }));
  const lines: [number, "state" | "online" | "offline", string][] = [
    [20, "state", "printing: Rack"],
    [19, "offline", "went offline"],
    [17, "online", "came online"],
    [16, "state", "paused: Rack"],
    [15, "offline", "went offline"],
    [14, "online", "came online"],
    [13, "state", "printing: Rack"],
    [11, "offline", "went offline"],
    [10, "state", "finished: Rack"],
    [8, "online", "came online"],
  ];
  for (const [hours, kind, text] of lines) note(quarn, { printerId, kind, text, at: at(hours) });
  const { printing, paused, offline, ready } = totals(statistics(quarn, 0, 0, "").printers).time;
  // Of 10 hours in print 3 were paused. The outage from 11 to 8 hours ago counts only after the
  // print's end, so 2 are offline and 10 - 2 = 8 ready.
  expect([printing, paused, offline, ready].map((ms) => ms / HOUR)).toEqual([7, 3, 2, 8]);
});

test("hours in which quarn did not run are no time in which a printer was ready", () => {
  const { quarn, now, printerId } = oneQuarn("2026-11-15T21:00Z");
  const at = (hours: number) => now - hours * HOUR;
  const times = { startedAt: BigInt(at(20)), endedAt: BigInt(at(10)) };
  const plateMark = { clear: true, at: times.endedAt };
  const state = JobState.SUCCEEDED;
  quarn.jobs.put(create(JobSchema, { id: "rack", printerId, state, ...times, plateMark }));
  // It went on printing through the first gap, and ended in it.
  for (const hours of [21, 15, 8, 7.9, 2]) {
    vi.setSystemTime(at(hours));
    noteHour(quarn);
    noteHour(quarn);
  }
  vi.setSystemTime(now);
  const { printing, ready, unrecorded } = totals(statistics(quarn, 0, 0, "").printers).time;
  // The notes 8 and 7.9 hours ago are 6 minutes apart and make one run; the others are too far
  // from each other and leave gaps. After the print's end, 2 + 5.9 hours are unrecorded, and 0.1 +
  // 2 are ready.
  expect([printing, ready, unrecorded].map((ms) => ms / HOUR)).toEqual([10, 2.1, 7.9]);
});
