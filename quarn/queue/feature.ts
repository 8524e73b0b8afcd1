/*
 * Connects the print queue and the history to the rest of quarn: it answers their service calls,
 * starts the work that goes on by itself, and lets the simulation change a print. The handlers
 * mostly hand over to the neighbouring modules, and what they share is the table `quarn.jobs`.
 * Once started, a tick moves prints along without any call.
 */
import { HistoryService, JobSchema, JobState, QueueService } from "../../protocol";
import { callerOf, type Feature, serve } from "../feature";
import { end } from "../printers/prints";
import type { Quarn } from "../quarn";
import { found } from "../refusals";
import { withFields } from "../table";
import { forecast } from "./forecast";
import { handOff } from "./hand-off";
import { getJob, listJobs, lookupUid, searchUids, shown } from "./history";
import { followLooks } from "./looks";
import { queued } from "./order";
import { followStandings } from "./places-in-line";
import { cancel, enqueue, followBare, isOver, markFailed, move } from "./queue";
import { followFleet } from "./refitting";
import { seedPrints } from "./seed";
import { followHandedOff, followSending, startReady } from "./starting";
import { watchPrints } from "./watching";

const TICK_MS = 500;

/** Whoever drives the simulation changes a print; one that is over then ends at its printer too. */
function setJob(quarn: Quarn, id: string, fields: Record<string, unknown>): void {
  // Only a look ahead, to see whether the print would be over with these fields; nothing is kept
  // yet.
  const job = withFields(JobSchema, found(quarn.jobs.get(id), `"${id}"`), fields as never);
  // The machine that is running this print, if there is one. Without it there is nothing to end,
  // and only the record changes.
  const machine = quarn.machines.list().find(({ run }) => run?.jobId === id);
  if (machine && isOver(job)) {
    const state = job.state as JobState.FAILED;
    end(quarn, machine, state, job.endedBy || "the printer", job.failure);
  }
  // Read again, because `end` may have put a newer record of this print, which the earlier `job`
  // would overwrite. The given fields are laid on last, so they win.
  quarn.jobs.put(withFields(JobSchema, quarn.jobs.get(id) ?? job, fields as never));
}

export const queue: Feature = {
  services: [
    serve(QueueService, (quarn) => ({
      listQueue: () => {
        const { ready, later } = queued(quarn);
        const starting = quarn.jobs.where("state", JobState.STARTING);
        // Prints that are starting come first, then those that are ready, then those for later.
        return { jobs: [...starting, ...ready, ...later].map((job) => shown(quarn, job)) };
      },
      enqueue: (asked) => {
        // The answer can be empty: the jobs table itself tells watchers when a queued print
        // changes.
        enqueue(quarn, asked);
        return {};
      },
      moveJob: ({ jobId, beforeJobId, later }) => {
        move(quarn, jobId, beforeJobId, later);
        return {};
      },
      cancelJob: ({ jobId }) => {
        cancel(quarn, jobId);
        return {};
      },
      markFailed: ({ jobId, note, retry }, context) => ({
        retry: markFailed(quarn, jobId, note, retry, callerOf(quarn, context)),
      }),
      handOff: ({ jobId }) => handOff(quarn, jobId),
      forecast: () => forecast(quarn),
    })),

    serve(HistoryService, (quarn) => ({
      listJobs: (asked) => listJobs(quarn, asked),
      getJob: ({ id }) => getJob(quarn, id),
      searchUids: ({ text, limit }) => ({ matches: searchUids(quarn, text, limit) }),
      lookupUid: ({ uid }) => lookupUid(quarn, uid),
      setJobNote: ({ id, note }) => {
        // A new record instead of a change in place, since the jobs table compares the old note
        // with the new one to decide whether there is news.
        quarn.jobs.put({ ...found(quarn.jobs.get(id), "the print"), note });
        return {};
      },
    })),
  ],

  seed: seedPrints,

  start(quarn) {
    followLooks(quarn);
    followFleet(quarn);
    followStandings(quarn);
    watchPrints(quarn);
    // The first tick comes only after `TICK_MS`, when all of `start` has run. Ticks are skipped
    // while quarn is resting.
    quarn.every(TICK_MS, () => {
      followSending(quarn);
      startReady(quarn);
      followHandedOff(quarn);
    });
    followBare(quarn);
  },

  controls: (quarn) => ({
    job: (id: string, { set = {} }: { set?: Record<string, unknown> }) => {
      // The end at the printer and the print's own record are kept together or not at all.
      quarn.change(() => setJob(quarn, id, set));
      return undefined;
    },
  }),
};
