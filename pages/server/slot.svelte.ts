import { Code, ConnectError } from "@connectrpc/connect";
import { untrack } from "svelte";
import { ChangesAhead } from "./changes-ahead.svelte";
import { keep } from "./compare";
import { firstDrawing } from "./first-drawing";
import { isFinal, trouble } from "./freshness";
import { type Copy, copyFor, restore, saveSoon } from "./offline-copies";

/** How many slots are kept when nobody uses them. */
const KEPT = 150;

/** A read that failed is tried again after this, then after ever longer waits up to the longest. */
const RETRY_MS = 5000;
const LONGEST_RETRY_MS = 60_000;

export type Load<T> = () => Promise<T>;

/**
 * A list or record of the server: its last answer, the person's changes laid over it, and how the
 * last read went. A failed read leaves what is shown, and is owed until one has succeeded: nothing
 * else may ever tell of the change that it was to bring.
 */
export class Slot<T> {
  #answer = $state.raw<T>();
  /** What this computer kept of an earlier answer: its list once somebody has looked for it. */
  #kept = $state.raw<{ list?: T; read?: (() => Promise<T | undefined>) | undefined; at: number }>();
  readonly #ahead = new ChangesAhead<T>();
  data = $derived(this.said === undefined ? undefined : this.#ahead.over(this.said));

  /** When a read last succeeded, in this page's life. */
  at = $state(0);
  problem = $state("");
  detail = $state("");
  /** The server does not have it. */
  missing = $state(false);

  /** How many follow it now: whoever made it, or the readers of one that is shared. */
  users = 1;
  load: Load<T> | undefined;
  /** Somebody counts its reads: one that failed is only repeated when a person asks for that. */
  isCounted = false;
  /** A read is out. */
  reading = false;

  #again = false;
  #done = Promise.resolve();
  #retry: ReturnType<typeof setTimeout> | undefined;
  #retryWait = RETRY_MS;
  readonly #copy: Copy<T> | undefined;

  constructor(copy?: Copy<T>) {
    this.#copy = copy;
    if (copy) restore(copy, (list, at) => this.restored(list, at));
  }

  /** What the server last said, as far as is known. */
  get said(): T | undefined {
    if (this.#answer === undefined) this.#readKept();
    return this.known;
  }
  set said(value: T | undefined) {
    this.#answer = value;
  }

  /** The same, without looking into what was kept. */
  get known(): T | undefined {
    return this.#answer ?? this.#kept?.list;
  }

  /** When the copy that is shown in place of an answer was last current. */
  get copied(): number {
    return this.#answer === undefined ? (this.#kept?.at ?? 0) : 0;
  }

  /** Takes a copy, unless the server has answered already. */
  restored(read: () => Promise<T | undefined>, at: number): boolean {
    if (this.#answer !== undefined) return false;
    this.#kept = { read, at };
    return true;
  }

  #readKept(): void {
    const kept = this.#kept;
    const { read, at = 0 } = kept ?? {};
    if (!kept || !read) return;
    kept.read = undefined;
    void read().then((list) => {
      if (this.#kept === kept) this.#kept = list && { list, at };
    });
  }

  /** Reads again; settles once a read that began after this has ended, and never fails. */
  request(load: Load<T>): Promise<void> {
    this.load = load;
    this.#again = true;
    if (!this.reading) {
      this.reading = true;
      this.#done = this.#read();
    }
    return this.#done;
  }

  async #read(): Promise<void> {
    if (firstDrawing()) await firstDrawing();
    while (this.#again && this.load) {
      this.#again = false;
      clearTimeout(this.#retry);
      owing.delete(this);
      const read = this.#ahead.beginRead();
      try {
        this.#settle(await this.load(), read);
      } catch (error) {
        this.#fail(error);
      }
    }
    this.reading = false;
  }

  #settle(value: T, read: number): void {
    this.#answer = keep(this.known, value);
    this.#kept = undefined;
    this.#ahead.endRead(read);
    this.at = Date.now();
    this.problem = "";
    this.detail = "";
    this.missing = false;
    this.#retryWait = RETRY_MS;
    if (this.#copy) saveSoon(this.#copy, () => this.known);
  }

  #fail(error: unknown): void {
    const { problem, detail } = trouble(error);
    this.problem = problem;
    this.detail = detail;
    this.missing = error instanceof ConnectError && error.code === Code.NotFound;
    if (!this.isCounted && !isFinal(error)) this.#owe();
  }

  #owe(): void {
    owing.add(this);
    this.#retry = setTimeout(() => this.readOwed(), this.#retryWait);
    this.#retryWait = Math.min(this.#retryWait * 2, LONGEST_RETRY_MS);
  }

  /** Tries a read that has failed again, unless nobody waits for it any more. */
  readOwed(): void {
    owing.delete(this);
    if (this.users > 0 && this.load && !this.reading) void this.request(this.load);
  }

  /** Shows a change at once and sends it; a refusal takes it back and is passed on. */
  async change(apply: (value: T) => T, send: () => Promise<unknown>): Promise<void> {
    try {
      await this.#ahead.make(apply, send);
    } catch (refusal) {
      if (this.load) void this.request(this.load);
      throw refusal;
    }
    if (this.load) await this.request(this.load);
    // Nobody reads what it changed.
    else this.#ahead.endRead(this.#ahead.beginRead());
  }
}

const owing = new Set<{ readOwed(): void }>();

/** The server is there again: what could not be read need not wait for its next try. */
export function readAllOwed(): void {
  for (const slot of owing) slot.readOwed();
}

/** Waits to read again what could not be read: so long, in ms, or until the server is there again. */
export function nextTry(wait: number): Promise<void> {
  return new Promise((done) => {
    const next = {
      readOwed() {
        clearTimeout(timer);
        owing.delete(next);
        done();
      },
    };
    const timer = setTimeout(next.readOwed, wait);
    owing.add(next);
  });
}

/** By key, the least recently used first. */
const slots = new Map<string, Slot<unknown>>();

/** The one slot of a key, which all its readers share. */
export function slotFor<T>(key: string): Slot<T> {
  const slot = slots.get(key) ?? detached(() => sharedSlot(key));
  slots.delete(key);
  slots.set(key, slot);
  if (slots.size > KEPT) {
    for (const [other, { users, reading }] of slots) {
      if (other === key || users > 0 || reading) continue;
      slots.delete(other);
      break;
    }
  }
  return slot as Slot<T>;
}

function sharedSlot(key: string): Slot<unknown> {
  const slot = new Slot<unknown>(copyFor(key));
  slot.users = 0;
  return slot;
}

/** Makes something that outlives the component which first asks for it, and goes with the last who holds it. */
export function detached<T>(make: () => T): T {
  let made: T | undefined;
  untrack(() => {
    const leave = $effect.root(() => {
      $effect.root(() => {
        made = make();
      });
    });
    // The inner one would be held by that component; it stays without the outer one, and by itself.
    leave();
  });
  return made as T;
}
