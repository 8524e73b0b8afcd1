/*
 * Turns a snapshot of the queue to Onshape into figures and words. summarize describes the queue
 * as a whole, while sentLine, waitingLine and doneLine each describe one request at its stage. The
 * present is passed in and nothing is stored, so the same input gives the same text. Waits are
 * worded by lasted throughout.
 */
import type { OnshapeQueued, OnshapeQueueSnapshot } from "../../../bridge/records";
import { plural } from "../../data/formats";

/** How long a kind of request took of late, on average. */
interface Takes {
  what: string;
  ms: number;
  count: number;
}

interface Summary {
  inHand: number;
  percent: number;
  /** How long the oldest waiting request has waited, in milliseconds. */
  oldest: number;
  /** The slowest first. */
  takes: Takes[];
  said: string;
}

/** A wait in words: to the tenth of a second while short. */
export function lasted(ms: number): string {
  // A negative wait counts as none. Rounding before the form is chosen makes 9,960 ms 100 tenths,
  // which reads "10 s" and not "10.0 s".
  const tenths = Math.round(Math.max(0, ms) / 100);
  if (tenths < 100) return `${(tenths / 10).toFixed(1)} s`;
  // Rounded before it is split, so 119,600 ms is 120 s and reads "2 min", never "1 min 60 s".
  const s = Math.round(ms / 1000);
  if (s < 60) return `${s} s`;
  const m = `${Math.floor(s / 60)} min`;
  return s % 60 === 0 ? m : `${m} ${s % 60} s`;
}

export function summarize(queue: OnshapeQueueSnapshot | undefined, now: number): Summary {
  const { waiting = [], done = [], burst = { done: 0, total: 0 } } = queue ?? {};
  const inHand = waiting.length + (queue?.now ? 1 : 0);
  // The 0 keeps an empty list from giving minus infinity, and a request asked after now from
  // giving a negative wait.
  const oldest = Math.max(0, ...waiting.map(({ asked }) => now - asked));
  return {
    inHand,
    percent: burst.total > 0 ? Math.round((100 * burst.done) / burst.total) : 0,
    oldest,
    takes: takes(done),
    said: inHand > 0 ? inHandWords(inHand, burst, oldest) : "Nothing waits on Onshape",
  };
}

function inHandWords(
  inHand: number,
  { done, total }: OnshapeQueueSnapshot["burst"],
  oldest: number,
): string {
  const wait = oldest >= 1000 ? `; the oldest has waited ${lasted(oldest)}` : "";
  return `${plural(inHand, "request")} to Onshape in hand, ${done} of ${total} back${wait}`;
}

function takes(done: OnshapeQueued[]): Takes[] {
  const times = new Map<string, number[]>();
  for (const { what, sent, answered } of done) {
    // One that was refused before it was sent has no travel time and would distort the average.
    if (sent > 0 && answered > 0) times.set(what, [...(times.get(what) ?? []), answered - sent]);
  }
  return [...times]
    .map(([what, all]) => ({
      what,
      ms: all.reduce((sum, ms) => sum + ms, 0) / all.length,
      count: all.length,
    }))
    .sort((a, b) => b.ms - a.ms);
}

/** One request's line in the list. */
export interface Line {
  figure: string;
  line: string;
  failed?: boolean;
}

export function sentLine({ asked, sent }: OnshapeQueued, now: number): Line {
  // Until it is sent, the wait is counted up to now.
  return {
    figure: sent > 0 ? `for ${lasted(now - sent)}` : "about to go",
    line: `waited ${lasted((sent || now) - asked)} before it went`,
  };
}

export function waitingLine({ asked, background }: OnshapeQueued, now: number): Line {
  const line = background ? "Loaded ahead: it goes when nothing else waits" : "";
  return { figure: `waiting ${lasted(now - asked)}`, line };
}

export function doneLine({ asked, sent, answered, status }: OnshapeQueued, now: number): Line {
  const failed = status === 0 || status >= 400;
  const refusal = status === 0 ? "Onshape never answered" : `Onshape answered ${status}`;
  // One that was never sent waited until its refusal: asked at 1000 and answered at 3000 gives 2.0
  // s.
  const parts = [`waited ${lasted((sent || answered) - asked)}`, `${lasted(now - answered)} ago`];
  return {
    figure: sent > 0 ? `took ${lasted(answered - sent)}` : "not sent",
    line: (failed ? [refusal, ...parts] : parts).join(" · "),
    failed,
  };
}
