import type { BroughtPart, NewPart } from "../../protocol";
import { message, plural, reasonFor } from "../data/formats";
import { library } from "../server/transport";

/** A part to bring in, and how the person knows it. */
export interface AskedPart {
  part: NewPart;
  name: string;
}

export interface ComingPart {
  name: string;
  copies: number;
  stage: "waiting" | "bringing" | "in" | "failed";
  /** Why it failed. */
  why: string;
}

/** The person stopped a batch. */
export class Cancelled extends Error {
  override name = "Cancelled";

  constructor() {
    super("Stopped");
  }
}

/** Some of the parts asked for could not be brought in. */
export class SomeFailed extends Error {
  override name = "SomeFailed";
  /** Their places in the list asked for. */
  readonly failed: number[];
  /** Why, one for each. */
  readonly reasons: string[];
  /** Where the others are now. */
  readonly where: string;

  constructor(text: string, failed: number[], reasons = [text], where = "") {
    super(text);
    this.failed = failed;
    this.reasons = reasons;
    this.where = where;
  }

  /** Counts them among `all` that were asked for. */
  static of(all: number, failed: number[], reasons: string[], where: string): SomeFailed {
    const rest = where && failed.length < all ? `, the rest are ${where}` : "";
    const counted = `${plural(failed.length, "part")} of ${all} could not be brought in${rest}`;
    return new SomeFailed(`${counted}. ${reasons.join("; ")}`, failed, reasons, where);
  }
}

/** The files that a batch is one of, each a batch of its own, and what has come of those before it. */
export interface Lot {
  done: number;
  failed: number;
  of: number;
  /** The projects among them that have more than the shape which came. */
  shapesOnly: string[];
}

let batches = 0;

/** A batch of parts on its way in through the server, one part after another. */
export class Bringing {
  readonly name: string;
  readonly lot: Lot;
  readonly key = `bringing-${++batches}`;
  /** Empty until it is known what to ask for. */
  parts = $state<ComingPart[]>([]);
  /** Who brings the parts onto a bed goes on to "laying" and "putting". */
  doing = $state<"asking" | "bringing" | "laying" | "putting">("asking");
  stopped = $state(false);

  readonly #stopping = new AbortController();
  readonly stop = this.#stopping.signal;

  constructor(name: string, lot: Lot = { done: 0, failed: 0, of: 1, shapesOnly: [] }) {
    this.name = name;
    this.lot = lot;
  }

  get done(): number {
    return this.parts.filter(({ stage }) => stage === "in").length;
  }
  get failed(): number {
    return this.parts.filter(({ stage }) => stage === "failed").length;
  }
  get now(): ComingPart | undefined {
    return this.parts.find(({ stage }) => stage === "bringing");
  }
  get stoppable(): boolean {
    return !this.stopped && this.doing !== "putting";
  }

  cancel(): void {
    if (!this.stoppable) return;
    this.stopped = true;
    this.#stopping.abort(new Cancelled());
  }

  check(): void {
    if (this.stop.aborted) throw new Cancelled();
  }

  /** Gives what is being made ready for the batch, unless the person stops it first. */
  ready<T>(asked: Promise<T>): Promise<T> {
    const stopped = new Promise<never>((_, fail) => {
      this.stop.addEventListener("abort", () => fail(new Cancelled()));
    });
    return Promise.race([asked, stopped]);
  }

  /** Gives what the server made of each part, or nothing for one that failed. */
  async bring(asked: AskedPart[]): Promise<(BroughtPart | undefined)[]> {
    this.check();
    this.parts = asked.map(({ name, part }) => ({
      name,
      copies: Math.max(1, part.copies),
      stage: "waiting",
      why: "",
    }));
    this.doing = "bringing";
    const brought: (BroughtPart | undefined)[] = [];
    for (const [i, coming] of this.parts.entries()) {
      this.check();
      coming.stage = "bringing";
      brought.push(await this.#bringOne(coming, asked[i]?.part as NewPart));
    }
    this.check();
    return brought;
  }

  async #bringOne(coming: ComingPart, part: NewPart): Promise<BroughtPart | undefined> {
    try {
      const { parts } = await library.bringParts({ parts: [part] }, { signal: this.stop });
      coming.stage = "in";
      if (parts[0]?.hasSettings) this.lot.shapesOnly.push(coming.name);
      return parts[0];
    } catch (error) {
      this.check();
      coming.stage = "failed";
      coming.why = message(error);
      return undefined;
    }
  }

  /** What to tell of the parts that failed; `where` says where the others are now. */
  failure(where: string): SomeFailed | undefined {
    const failed = [...this.parts.keys()].filter((i) => this.parts[i]?.stage === "failed");
    if (failed.length === 0) return undefined;
    const reasons = this.parts
      .filter(({ stage }) => stage === "failed")
      .map(({ name, why }) => reasonFor(name, why));
    return SomeFailed.of(this.parts.length, failed, reasons, where);
  }
}

/** Whether a batch of that name, or a part of it, is on its way. */
export function onItsWay(coming: Bringing[], name: string): boolean {
  return coming.some(
    (batch) =>
      batch.name === name ||
      batch.parts.some(
        (part) => part.name === name && (part.stage === "waiting" || part.stage === "bringing"),
      ),
  );
}

/** What a batch of these is called. */
export function lotName(list: { name: string }[]): string {
  const [only, ...others] = list;
  return only && others.length === 0 ? only.name : `${list.length} parts`;
}
