/*
 * Checks the words used for revisions, prints and facts of a part against a fixed present. All
 * times are counted back in days from that moment and passed in explicitly, so the results don't
 * depend on when the tests run. Messages are created from the protocol schemas with only the
 * fields a case needs.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { EntrySchema, JobSchema, RegistryState, RevisionSchema } from "../../../protocol";
import { partFacts, printedOn, revisionLine } from "./part-words";

/**
 * Months count from 0, so 4 is May. The time is local, which keeps noon as noon in whatever zone
 * the test runs.
 */
const NOW = new Date(2026, 4, 20, 12).getTime();
const at = (daysAgo: number) => BigInt(NOW - daysAgo * 86_400_000);
const revision = (init: MessageInitShape<typeof RevisionSchema>) => create(RevisionSchema, init);

test("a revision in one line", () => {
  expect(revisionLine(revision({ createdAt: at(2), size: 1500n }), NOW)).toBe(
    "May 18, 12:00 pm (2 days ago) · 1.5 KB",
  );
  const onshape = { workspaceName: "main", microversion: "0123456789abcdef01234567" };
  // Created nine days ago but modified one day ago: the line shows May 19, so the time of
  // modification wins where there is one.
  expect(revisionLine(revision({ createdAt: at(9), modifiedAt: at(1), onshape }), NOW)).toBe(
    "May 19, 12:00 pm (yesterday) · main branch at 01234567 · microversion 0123456789abcdef01234567 · 0 bytes",
  );
});

test("a bed is told as printed only by what has begun on a printer", () => {
  const print = (startedAt: bigint, endedAt: bigint, bedId = "hooks") =>
    create(JobSchema, { bedId, startedAt, endedAt });
  // In turn: never started, ended without a start, ended at the moment it started, and a proper
  // print of another bed. None of them counts for this bed.
  const never = [print(0n, 0n), print(0n, at(1)), print(at(1), at(1)), print(at(2), at(1), "pots")];
  expect(printedOn("hooks", never)).toBe("not printed");
  // The starts are May 16 and May 14. The later one is told, by its start and not by its end on
  // May 17.
  const earlier = [print(at(4), at(3)), print(at(6), at(5))];
  expect(printedOn("hooks", [...never, ...earlier])).toMatch(/^printed May 16\b/);
});

test("what is known of a part", () => {
  // A fact without a value is written as its badge's label in brackets, so both sorts can be
  // compared as plain strings.
  const facts = (init: MessageInitShape<typeof EntrySchema>, mesh = {}) =>
    partFacts(create(EntrySchema, init), [revision({ createdAt: at(1), mesh })], NOW).map(
      ({ label, value, badge }) => `${label}: ${value ?? `[${badge?.label}]`}`,
    );
  expect(
    facts(
      { path: "Studio/clip.stl", revisionCount: 1 },
      { x: 4, y: 12, z: 3, volume: 12345, triangles: 12 },
    ),
  ).toEqual([
    "Computer: Studio",
    "Path: /clip.stl",
    "Added: May 19, 12:00 pm (yesterday)",
    "Modified: May 19, 12:00 pm (yesterday)",
    "Revisions: 1",
    "Printed: Never",
    "File: 0 bytes",
    "Size: 4.0 × 12 × 3.0 mm",
    "Volume: 12.3 cm³",
    "Triangles: 12",
  ]);
  const known = {
    state: RegistryState.KNOWN,
    version: "v2",
    versionMark: "V2",
    versionMessage: "Thicker",
    newestMark: "V3",
    behind: true,
    codes: [{ code: "A", name: "left" }],
    codeMark: "A",
  };
  const registry = (registration: object) =>
    facts({ latest: { registration } }).filter((fact) => /^(Version|Newest|Codes)/.test(fact));
  expect(registry(known)).toEqual([
    "Version: V2 (v2): Thicker",
    "Newest: [V3 is newer]",
    "Codes: A: left",
  ]);
  // With the state CHANGED the same version, newest mark and codes are left out, and only the
  // badge remains.
  expect(registry({ ...known, state: RegistryState.CHANGED })).toEqual([
    "Version: [Not registered]",
  ]);
  expect(registry({ ...known, state: RegistryState.UNKNOWN })).toEqual([]);
});
