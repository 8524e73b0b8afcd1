// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { afterEach, expect, test, vi } from "vitest";
import { HistoryService, JobSchema, JobState, PrinterSchema } from "../../protocol";
import { serve } from "../server/fake-server";
import { csv, exportJobs, fileName, rows } from "./prints-csv";

afterEach(() => {
  vi.useRealTimers();
});

/**
 * Months count from 0, so 2 is March. The time is built on the local clock, as the export prints
 * it, so the expected text holds in any time zone.
 */
const at = (...time: [number, number, number, number, number, number?]) =>
  BigInt(new Date(...time).getTime());

test("a print is a row of eighteen cells", () => {
  const job = create(JobSchema, {
    id: "j1",
    name: 'Hooks, 3 "wide"',
    state: JobState.SUCCEEDED,
    printerId: "gone",
    printerName: "Willow",
    attempt: 2,
    startedAt: at(2026, 2, 7, 9, 5),
    endedAt: at(2026, 2, 7, 10, 35, 30),
    note: " first try\nwarped",
    percent: 100,
    external: true,
    slice: { model: "A1", material: "PLA", grams: 12.25, estimateSeconds: 89 },
    plateMark: { by: "ida" },
  });
  // Splitting at CRLF is possible because the note inside a cell breaks with a bare LF. Without
  // known printers, name and model come from the job itself.
  const [head, first, second] = csv(rows([job, create(JobSchema, { id: "j2" })], [])).split("\r\n");
  expect(head?.startsWith("\uFEFFStarted,Ended,Minutes,")).toBe(true);
  expect(head?.split(",")).toHaveLength(18);
  // The 90.5 minutes round to 91, 12.25 g to 12.3 and 89 seconds to 1 minute. Quotes inside the
  // name are doubled, and the note is quoted for its leading space and its line break.
  expect(first).toBe(
    '2026-03-07 09:05,2026-03-07 10:35,91,Willow,A1,"Hooks, 3 ""wide""",Printed,2,,,' +
      '" first try\nwarped",PLA,12.3,1,100,ida,yes,j1',
  );
  // Missing values leave empty cells, but the zeros of attempt and percent are printed.
  expect(second).toBe(",,,,,,Unknown,0,,,,,,,0,,,j2");
});

test("every print of a printer is saved, whatever the pages", async () => {
  // Only the date is faked, for the file name; real timers go on, so the requests can finish.
  vi.useFakeTimers({ now: new Date(2026, 2, 7, 12), toFake: ["Date"] });
  const asked: bigint[] = [];
  serve(({ service }) =>
    service(HistoryService, {
      listJobs: ({ before, limit, printerId }) => {
        expect([limit, printerId]).toEqual([500, "p"]);
        asked.push(before);
        // A page without prints ends the reading even though it names a further position: 2 is
        // never asked for.
        if (before === 3n) return { nextBefore: 2n };
        return { jobs: [{ id: `before ${before}`, printerId }], nextBefore: before ? 3n : 7n };
      },
    }),
  );
  const saveFile = vi.fn(async (_name: string, _content: string) => "");
  vi.stubGlobal("quarn", { saveFile });
  const printer = create(PrinterSchema, { id: "p", name: "A/B: Bench" });
  await exportJobs({ printerId: "p" }, [printer], `${printer.name} prints`);
  const [name, content] = saveFile.mock.calls[0] ?? [];
  // The slash and the colon become spaces, and runs of spaces shrink to one.
  expect(name).toBe("quarn A B Bench prints 2026-03-07.csv");
  expect(content?.match(/before \d/g)).toEqual(["before 0", "before 7"]);
  expect(asked).toEqual([0n, 7n, 3n]);
});

test("a file name keeps nothing a system refuses", () => {
  expect(fileName('  a\\b/:*?"<>|c \t d ')).toBe("a b c d");
});
