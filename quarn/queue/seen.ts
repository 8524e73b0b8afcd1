// What was seen of the last prints: their pictures, the looks at them, and what people answered.
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import {
  GetJobResponseSchema,
  type Job,
  type JobCheckSchema,
  JobState,
  Verdict,
} from "../../protocol";
import type { Quarn } from "../quarn";
import { FILMED, filmed, grown, MANY } from "./grown";
import { LOOK_COST, LOOKS_FAILING, LOOKS_FINE } from "./looks";
import { filesOf } from "./prints-kept";

/**
 * Fields laid over the plain OK check that `keep` makes up; what a look leaves out stays as it
 * was, so {} changes nothing.
 */
type Look = Partial<Exclude<MessageInitShape<typeof JobCheckSchema>, { $typeName: string }>>;

/**
 * An expired question has an empty `answeredBy`, and `keep` goes by that to leave its `answeredAt`
 * at 0.
 */
const asked = (answer: string, verdict = Verdict.FAILING): Look => ({
  verdict,
  reason: verdict === Verdict.FAILING ? LOOKS_FAILING : "The nozzle is in front of the parts.",
  alerted: true,
  answer,
  answeredBy: answer === "expired" ? "" : "ida",
});

/** The looks that ended prints, and those that prints went on after. */
const LAST: readonly Look[] = ["stop", "again", "handled", "handled-again"].map((it) => asked(it));
/**
 * Dealt by place to the newest successes, for their second picture. The last was never asked
 * about: its zero cost and empty picture hash replace what `keep` fills in.
 */
const EARLIER: readonly Look[] = [
  asked("keep", Verdict.UNSURE),
  asked("pause"),
  asked("expired", Verdict.UNSURE),
  { verdict: Verdict.UNSPECIFIED, reason: "OpenRouter did not answer", cost: 0, frameSha256: "" },
];

/** Keeps what was seen of a few prints, and a film of one. */
export async function keepPictures(quarn: Quarn): Promise<void> {
  // An `endedAt` of 0n is falsy and drops out. The bigint difference becomes a Number because sort
  // cannot take a bigint.
  const ended = quarn.jobs
    .list()
    .filter(({ endedAt, slice }) => endedAt && slice)
    .sort((a, b) => Number(b.startedAt - a.startedAt));
  const failed = ended.filter(({ state }) => state === JobState.FAILED).slice(0, LAST.length);
  const succeeded = ended.filter(({ state }) => state === JobState.SUCCEEDED);
  for (const [i, job] of failed.entries()) await keep(quarn, job, { last: LAST[i] });
  for (const [i, job] of succeeded.slice(0, EARLIER.length).entries())
    await keep(quarn, job, { second: EARLIER[i] });
  // Comes after the loop: if this print also got an EARLIER look, its frames and checks are made
  // anew without it.
  const long = succeeded.find(({ name }) => name === FILMED);
  if (long) await keep(quarn, long, { film: true });
}

async function keep(
  quarn: Quarn,
  job: Job,
  { second, last, film }: { second?: Look; last?: Look; film?: boolean },
): Promise<void> {
  const { id, slice, name, percent, totalLayers, startedAt, endedAt } = job;
  if (!slice) return;
  // Time for one percent, taking progress as even: 7,200,000 ms to reach 50 percent gives 144,000,
  // so the picture at 25 percent falls 3,600,000 ms after the start.
  const each = Number(endedAt - startedAt) / percent;
  const pictures = await grown(quarn, slice, percent, film ? MANY : undefined);
  const frames = pictures.map((picture) => ({
    ...picture,
    at: startedAt + BigInt(Math.round(each * picture.percent)),
    layer: Math.round((totalLayers * picture.percent) / 100),
  }));
  const checks = frames.map(({ sha256, at, layer }, place) => {
    // On the last picture `last` wins, even where that is also the second. A print with a single
    // picture has no place 1 and drops `second`.
    const look = (place === frames.length - 1 && last) || (place === 1 && second) || {};
    const later = at + 240_000n;
    return {
      ...{ id: `${id}-${place}`, at, layer, verdict: Verdict.OK, reason: LOOKS_FINE[place % 4] },
      ...{ cost: LOOK_COST, frameSha256: sha256, expectedSha256: slice.thumbnailSha256 },
      ...look,
      answeredAt: look.answeredBy ? (later < endedAt ? later : endedAt) : 0n,
    };
  });
  const timelapse = film ? await filmed(quarn, slice, name) : undefined;
  const files = filesOf(quarn);
  // All awaiting is done by now, so the pictures, checks and film go into one change.
  quarn.change(() => {
    const kept = create(GetJobResponseSchema, { frames, checks });
    files.keepSeen({ ...files.seenOf(id), frames: kept.frames, checks: kept.checks });
    quarn.jobs.put({ ...job, timelapse });
  });
}
