import type { OnshapeQueued, OnshapeQueueSnapshot } from "../../bridge/records";
import { type Clock, clock as systemClock } from "../surroundings";
import { endpointOf, isPicture, whatFor } from "./request-words";
import type { AskOnshape, OnshapeAnswer, OnshapeRequest } from "./requests";

/** Least time between the end of one request to Onshape and the start of the next. */
const GAP_MS = 500;
const DONE_KEPT = 40;

interface Entry {
  record: OnshapeQueued;
  request: OnshapeRequest;
  answer(answered: Promise<OnshapeAnswer>): void;
}

/** Until when it is, by the time of day and by the clock that nobody sets. */
interface Hold {
  until: number;
  ends: number;
}

interface OnshapeQueue {
  request: AskOnshape;
  state(): OnshapeQueueSnapshot;
}

/** Ordinary requests go first, then pictures, then what is only loaded ahead of time. */
const rank = ({ record }: Entry) => (record.background ? 2 : record.picture ? 1 : 0);

/** Sends one request after another, and none to what Onshape asked to leave alone for a while. */
export function createQueue(
  send: AskOnshape,
  { gapMs = GAP_MS, clock = systemClock as Clock, changed = () => {} } = {},
): OnshapeQueue {
  let lastId = 0;
  let now: Entry | undefined;
  let working = false;
  const waiting: Entry[] = [];
  let done: OnshapeQueued[] = [];
  let burst = { done: 0, total: 0 };
  let lastEnd = Number.NEGATIVE_INFINITY;
  /** The kinds of requests that Onshape wants no more of for a while. */
  const holds = new Map<string, Hold>();
  /** The time of day may be set, and the other clock stands still while the computer sleeps. */
  const left = ({ until, ends }: Hold) => Math.min(until - clock.now(), ends - clock.elapsed());

  function request(asked: OnshapeRequest): Promise<OnshapeAnswer> {
    const { method, path, background } = asked;
    if (!now && waiting.length === 0) burst = { done: 0, total: 0 };
    burst.total += 1;
    lastId += 1;
    const record: OnshapeQueued = {
      id: lastId,
      what: whatFor(method, path),
      method,
      path: path.replace(/\?.*/s, ""),
      picture: isPicture(path),
      background,
      asked: clock.now(),
      sent: 0,
      answered: 0,
      status: 0,
    };
    return new Promise((answer) => {
      const entry = { record, request: asked, answer };
      const next = waiting.findIndex((other) => rank(other) > rank(entry));
      waiting.splice(next < 0 ? waiting.length : next, 0, entry);
      changed();
      if (!working) void work();
    });
  }

  async function work() {
    working = true;
    while (waiting.length > 0) {
      now = waiting.shift() as Entry;
      const { record, request, answer } = now;
      changed();
      const answered = dispatch(record, request);
      await answered.catch(() => {});
      record.answered = clock.now();
      done = [record, ...done].slice(0, DONE_KEPT);
      burst.done += 1;
      now = undefined;
      changed();
      answer(answered);
    }
    working = false;
  }

  async function dispatch(record: OnshapeQueued, request: OnshapeRequest) {
    const endpoint = endpointOf(request.method, request.path);
    const hold = holds.get(endpoint);
    const held = hold ? left(hold) : 0;
    if (held > 0) {
      record.status = 429;
      return refusal(endpoint, Math.ceil(held / 1000));
    }
    const early = lastEnd + gapMs - clock.elapsed();
    if (early > 0) await new Promise<void>((go) => clock.setTimeout(go, early));
    record.sent = clock.now();
    changed();
    try {
      const answer = await send(request);
      record.status = answer.status;
      const now = clock.now();
      const until = askAgainAt(answer, now);
      if (until) holds.set(endpoint, { until, ends: clock.elapsed() + until - now });
      else holds.delete(endpoint);
      return answer;
    } finally {
      lastEnd = clock.elapsed();
    }
  }

  const state = (): OnshapeQueueSnapshot => ({
    ...(now && { now: { ...now.record } }),
    waiting: waiting.map(({ record }) => ({ ...record })),
    done: done.map((record) => ({ ...record })),
    held: [...holds]
      .filter(([, hold]) => left(hold) > 0)
      .map(([endpoint, { until }]) => {
        const [method = "", path = ""] = endpoint.split(" ", 2);
        return { what: whatFor(method, path), until };
      }),
    burst: { ...burst },
    gapMs,
  });

  return { request, state };
}

/** The answer to what Onshape wants to be asked later, given without asking it. */
function refusal(endpoint: string, seconds: number): OnshapeAnswer {
  const error = "Onshape asked quarn to wait before asking this again";
  return {
    status: 429,
    contentType: "application/json",
    headers: { "retry-after": String(seconds) },
    body: Buffer.from(JSON.stringify({ error, endpoint })),
    url: "",
  };
}

/** When Onshape wants to be asked this kind of thing again; 0 when it says nothing of that. */
function askAgainAt({ headers }: OnshapeAnswer, now: number): number {
  const name = Object.keys(headers).find((one) => one.toLowerCase() === "retry-after");
  const value = name && headers[name]?.trim();
  if (!value) return 0;
  const seconds = Number(value);
  return Number.isFinite(seconds) ? now + Math.max(seconds, 0) * 1000 : Date.parse(value) || 0;
}
