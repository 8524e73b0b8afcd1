import { create } from "@bufbuild/protobuf";
import {
  type Bed,
  type GetJobResponse,
  GetJobResponseSchema,
  type JobCheck,
  type JobFrame,
} from "../../protocol";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { messages, plain, type Table } from "../table";

function sourcesOf({ sliceId, items }: Bed): Pick<GetJobResponse, "slice" | "sources"> {
  const parts = new Map(items.map((item) => [item.revisionId, item.entryId]));
  const { slice, sources } = create(GetJobResponseSchema, {
    slice: { id: sliceId },
    sources: [...parts].map(([revision, entry]) => ({
      entry: { id: entry },
      revision: { id: revision },
    })),
  });
  return { slice, sources };
}

const latestId = ({ job, frames }: GetJobResponse) => `${job?.id} ${frames[0]?.at}`;

interface HandedOff {
  id: string;
  at: number;
  /** Where it goes back to when nobody starts it. */
  later: boolean;
}

/** What is kept of a print beside its job. */
class PrintFiles {
  /** By their ids only: its slice, its parts and the first try of the same print. */
  readonly details: Table<GetJobResponse>;
  /** Its pictures and the looks at them: thousands of a long print, which few ask for. */
  readonly #pictures: Table<GetJobResponse>;
  /** The same of prints under way, each by itself: else all before it would be written with it. */
  readonly #latest: Table<GetJobResponse>;
  readonly #handed: Table<HandedOff>;
  readonly #quarn: Quarn;

  constructor(quarn: Quarn) {
    this.#quarn = quarn;
    const idOf = ({ job }: GetJobResponse) => job?.id ?? "";
    this.details = quarn.records.table("print details", messages(GetJobResponseSchema, idOf));
    this.#pictures = quarn.records.tableOnDisk(
      "print pictures",
      messages(GetJobResponseSchema, idOf),
    );
    this.#latest = quarn.records.table(
      "latest print pictures",
      messages(GetJobResponseSchema, latestId),
    );
    this.#handed = quarn.records.table("handed off", plain());
  }

  of(jobId: string): GetJobResponse {
    return this.details.get(jobId) ?? create(GetJobResponseSchema, { job: { id: jobId } });
  }

  /** Its pictures and the looks at them. */
  seenOf(jobId: string): GetJobResponse {
    const kept = this.#pictures.get(jobId) ?? create(GetJobResponseSchema, { job: { id: jobId } });
    const all = [kept, ...this.#latestOf(jobId)];
    return {
      ...kept,
      frames: all.flatMap(({ frames }) => frames),
      checks: all.flatMap(({ checks }) => checks),
    };
  }

  #latestOf(jobId: string): GetJobResponse[] {
    return this.#latest.list().filter(({ job }) => job?.id === jobId);
  }

  /** Keeps all that was seen of a print in one piece. */
  keepSeen(seen: GetJobResponse): void {
    this.#quarn.change(() => {
      for (const one of this.#latestOf(seen.job?.id ?? "")) this.#latest.delete(latestId(one));
      if (seen.frames.length + seen.checks.length > 0) this.#pictures.put(seen);
    });
  }

  /** What was seen of all prints, which is too much to have at once. */
  *everySeen(): Generator<GetJobResponse> {
    for (const id of this.#pictures.rows.keys()) {
      const seen = this.#pictures.get(id);
      if (seen) yield seen;
    }
    yield* this.#latest.list();
  }

  keepSources(jobId: string, bed: Bed): void {
    this.details.put({ ...this.of(jobId), ...sourcesOf(bed) });
  }

  /** It is to be made from its bed as that is by then. */
  forgetSources(jobId: string): void {
    this.details.put({ ...this.of(jobId), slice: undefined, sources: [] });
  }

  addPicture(id: string, frame: JobFrame, check?: JobCheck): void {
    const checks = check ? [check] : [];
    this.#latest.put(create(GetJobResponseSchema, { job: { id }, frames: [frame], checks }));
  }

  /** The job of the first try of the same print. */
  firstTry(jobId: string): string {
    return this.of(jobId).attempts[0]?.id ?? jobId;
  }

  isRetryOf(jobId: string, earlierId: string): void {
    const { attempts } = create(GetJobResponseSchema, {
      attempts: [{ id: this.firstTry(earlierId) }],
    });
    this.details.put({ ...this.of(jobId), attempts });
  }

  handedOff(): HandedOff[] {
    return this.#handed.list();
  }

  handOff(id: string, later: boolean): void {
    this.#handed.put({ id, at: this.#quarn.clock.now(), later });
  }

  forgetHandOff(id: string): void {
    this.#handed.delete(id);
  }
}

export const filesOf = once((quarn) => new PrintFiles(quarn));
