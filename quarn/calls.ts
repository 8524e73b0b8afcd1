import { setImmediate } from "node:timers/promises";
import {
  create,
  type DescMessage,
  type DescMethod,
  fromBinary,
  type Message,
  toBinary,
  toJson,
} from "@bufbuild/protobuf";
import { Code, ConnectError, type ConnectRouter, type HandlerContext } from "@connectrpc/connect";
import { StillWorkingSchema } from "../protocol";
import { FEATURES } from "./features";
import { once } from "./once";
import type { Quarn } from "./quarn";
import { unkept } from "./refusals";
import { plain } from "./table";
import { checkTexts } from "./text-limits";

/** How long a call with a request id is held before it is told that the work goes on. */
const HOLD_MS = 25_000;
/** Those who ask give up after three minutes; a computer may have slept in between. */
const KEEP_ANSWERS_MS = 24 * 3_600_000;
const FORGET_EVERY_MS = 10 * 60_000;
/** In letters: whole beds are answered at each edit. Of answers so long the newest are kept, up to so many. */
const LONG = 10_000;
const MOST_LONG = 32_000_000;

const CALLS_KEPT = 500;

const SERVICES = FEATURES.flatMap(({ services }) => services);

type Answer = object;
type Method = (request: Message, context: HandlerContext) => Answer | Promise<Answer>;

/** A method by its name as in "BedService.SaveSets". */
export function methodNamed(name: string): DescMethod | undefined {
  const [serviceName, methodName] = name.split(".");
  return SERVICES.find(({ service }) => service.name === serviceName)?.service.methods.find(
    ({ name }) => name === methodName,
  );
}

/** A person's key for a service is nobody's to read, wherever else the call may be told. */
const withoutKey = (request: Message & { key?: string }): Message =>
  request.key ? ({ ...request, key: "kept" } as Message) : request;

/** What was asked, for whoever drives the simulation. */
export class CallLog {
  readonly #calls = new Map<string, { at: number; method: DescMethod; request: Message }[]>();

  note(method: DescMethod, asked: Message): void {
    const request = withoutKey(asked);
    const name = `${method.parent.name}.${method.name}`;
    const calls = this.#calls.get(name) ?? [];
    this.#calls.set(name, calls);
    calls.push({ at: Date.now(), method, request });
    if (calls.length > CALLS_KEPT) calls.shift();
  }

  /** The calls since it was last asked, as they came. */
  take(name: string) {
    const calls = this.#calls.get(name) ?? [];
    this.#calls.delete(name);
    return calls.map(({ at, method, request }) => ({ at, request: toJson(method.input, request) }));
  }
}

/** Answers of calls with a request id, so that a repeated call never does the work twice. */
class KeptAnswers {
  readonly #quarn: Quarn;
  readonly #answers;
  readonly #working = new Map<string, Promise<Answer>>();

  constructor(quarn: Quarn) {
    this.#quarn = quarn;
    this.#answers = quarn.records.table(
      "answers",
      plain<{ id: string; at: number; answer: string }>(),
    );
    quarn.every(FORGET_EVERY_MS, () => this.#forgetOld());
    this.#forgetOld();
  }

  async answer(id: string, output: DescMessage, work: () => Answer | Promise<Answer>) {
    const kept = this.#answers.get(id);
    if (kept) {
      // The first call may still wait for the disk.
      await this.#quarn.records.synced();
      return fromBinary(output, Buffer.from(kept.answer, "base64"));
    }
    let working = this.#working.get(id);
    if (!working) {
      working = this.#work(id, output, work);
      this.#working.set(id, working);
      const over = () => this.#working.delete(id);
      working.then(over, over);
    }
    let timer: NodeJS.Timeout | undefined;
    const held = new Promise<never>((_, reject) => {
      timer = setTimeout(() => {
        const detail = { desc: StillWorkingSchema, value: {} };
        reject(new ConnectError("still working", Code.Unavailable, undefined, [detail]));
      }, HOLD_MS);
    });
    return Promise.race([working, held]).finally(() => clearTimeout(timer));
  }

  async #work(id: string, output: DescMessage, work: () => Answer | Promise<Answer>) {
    const keep = (answer: Answer) => {
      const bytes = toBinary(output, create(output, answer as never));
      const text = Buffer.from(bytes).toString("base64");
      this.#answers.put({ id, at: Date.now(), answer: text });
      return answer;
    };
    // An answer given at once is kept together with what the call changed.
    const answer = this.#quarn.change(() => {
      const now = work();
      return now instanceof Promise ? now : keep(now);
    });
    return answer instanceof Promise ? keep(await answer) : answer;
  }

  #forgetOld(): void {
    let room = MOST_LONG;
    const newestFirst = this.#answers.list().reverse();
    const old = newestFirst.filter(({ at, answer }) => {
      const isLong = answer.length > LONG;
      if (isLong) room -= answer.length;
      return (isLong && room < 0) || at < Date.now() - KEEP_ANSWERS_MS;
    });
    this.#quarn.change(() => {
      for (const { id } of old) this.#answers.delete(id);
    });
  }
}

const answersOf = once((quarn) => new KeptAnswers(quarn));

/** The services of all features; a method that none of them has is refused as not implemented. */
export function routes(quarn: Quarn): (router: ConnectRouter) => void {
  const kept = answersOf(quarn);
  return (router) => {
    for (const { service, methods } of SERVICES) {
      const answered: Record<string, unknown> = {};
      for (const [name, work] of Object.entries(methods(quarn))) {
        const method = service.method[name];
        if (method?.methodKind !== "unary") {
          answered[name] = work;
          continue;
        }
        answered[name] = async (
          request: Message & { requestId?: string },
          context: HandlerContext,
        ) => {
          const run = () => (work as Method)(request, context);
          try {
            checkTexts(request);
            const answer = await quarn.records.answer(() =>
              request.requestId
                ? kept.answer(`${name} ${request.requestId}`, method.output, run)
                : quarn.change(run),
            );
            // Those who watch are told of a change before its caller.
            await setImmediate();
            return answer;
          } catch (failure) {
            const error = unkept(failure);
            // Whoever called is told nothing of a fault in here.
            if (!(error instanceof ConnectError)) console.error(`${name} failed:`, error);
            throw error;
          }
        };
      }
      router.service(service, answered as never);
    }
  };
}
