/*
 * Checks how a print's start, progress, duration and slicing settings are put into words. Jobs are
 * built in memory with only the fields a case needs, so the others keep their protobuf defaults,
 * and those defaults are what the "nothing yet" wordings rest on.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { JobSchema, JobState } from "../../protocol";
import { printLook } from "../data/state-badges";
import { progressWords, startedWords, toldSettings, tookWords } from "./job-words";

const job = (init: MessageInitShape<typeof JobSchema>) => create(JobSchema, init);

test("a print that waits has not started, and is told apart when it is kept for later", () => {
  const ready = job({ state: JobState.QUEUED });
  expect([startedWords(ready, 0), progressWords(ready), tookWords(ready)]).toEqual([
    "Not started yet",
    "0%",
    "",
  ]);
  // Without a start time only a queued job reads as not started; a canceled one goes on to
  // dateTime, which has no date to tell.
  expect(startedWords(job({ state: JobState.CANCELED }), 0)).toBe("Not known");
  expect([ready, { ...ready, later: true }].map((one) => printLook(one).label)).toEqual([
    "Ready",
    "Later",
  ]);
});

test("how far a print came, and how long it took", () => {
  // The times are bigint milliseconds: 5,401,000 - 1,000 = 5,400,000, which is 5400 seconds or 1 h
  // 30 min.
  const ended = job({ startedAt: 1000n, endedAt: 5_401_000n, percent: 52, layer: 40 });
  expect(tookWords(ended)).toBe("1 h 30 min");
  expect(progressWords({ ...ended, totalLayers: 120 })).toBe("52%, layer 40 of 120");
});

test("of a printer's settings only those are told that say how a print was sliced", () => {
  // The range key drops out because the pattern wants nozzle_temperature at the end of the key.
  // Only keys are tested, so a matching key with an empty value stays.
  const settings = {
    layer_height: "0.2",
    nozzle_temperature: "220",
    nozzle_temperature_range_high: "240",
    textured_hot_plate_temp: "",
    machine_end_gcode: "M104 S0",
  };
  expect(toldSettings(settings)).toEqual([
    { label: "layer height", value: "0.2" },
    { label: "nozzle temperature", value: "220" },
    { label: "textured hot plate temp", value: "" },
  ]);
});
