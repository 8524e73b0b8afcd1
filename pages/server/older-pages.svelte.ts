import { untrack } from "svelte";
import { message } from "../data/formats";
import { keep } from "./compare";

/** How long changes are gathered before older pages are read again. */
const AGAIN_MS = 5000;

export interface Page<T> {
  /** Newest first. */
  items: readonly T[];
  /** From where to read what is older; 0 when there is nothing. */
  next: bigint;
}

/** How far a list had been read when it was left. */
export interface LeftList<T> {
  list: string;
  first: Page<T> | undefined;
  older: Page<T> | undefined;
}

interface Source<T> {
  /** Names the list; older pages of another list are forgotten. */
  list: () => string;
  /** The list's newest page, which is read again and again. */
  first: () => Page<T> | undefined;
  /** Reads what is older; as many as are named, or a page. */
  load: (before: bigint, count?: number) => Promise<Page<T>>;
  keyOf: (item: T) => string;
  /** Moves when items may have changed, which are then read again, as far as they were read. */
  changes?: () => unknown;
  /** Outlives the list's component, so that who comes back to the list finds it as it was. */
  left?: { last?: LeftList<T> };
}

/**
 * What a newer first page has pushed out of the former one; nothing when the two do not meet, for
 * then nobody knows what lies between them.
 */
function pushedOut<T>(
  former: readonly T[],
  newer: readonly T[],
  keyOf: (item: T) => string,
): readonly T[] | undefined {
  const held = new Set(newer.map(keyOf));
  const last = former.findLastIndex((item) => held.has(keyOf(item)));
  return last < 0 ? undefined : former.slice(last + 1);
}

/** The older pages of a list that grows at its newest end. */
export class OlderPages<T> {
  loading = $state(false);
  /** Why the last older page could not be read. */
  problem = $state("");

  /** All that has been read beyond the first page; none before anything was asked for. */
  #older = $state.raw<Page<T>>();
  /** Moves whenever the older pages are forgotten: answers on their way then come too late. */
  #life = 0;
  #isOpen = true;
  #changes = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;
  readonly #source: Source<T>;

  constructor(source: Source<T>) {
    this.#source = source;
    const last = untrack(() =>
      source.left?.last?.list === source.list() ? source.left.last : undefined,
    );
    this.#older = last?.older;
    let before: { list: string; first: Page<T> | undefined } | undefined = last;
    $effect(() => () => {
      if (source.left && before) source.left.last = { ...before, older: this.#older };
    });
    $effect.pre(() => {
      const now = { list: source.list(), first: source.first() };
      untrack(() => {
        if (now.list !== before?.list) this.#forget();
        else if (now.first !== before.first) this.#follow(before.first, now.first);
      });
      before = now;
    });
    if (!source.changes) return;
    this.#readAgain(0);
    $effect(() => {
      source.changes?.();
      this.#changes++;
      this.#readAgain(AGAIN_MS);
    });
    $effect(() => () => {
      this.#isOpen = false;
      clearTimeout(this.#timer);
    });
  }

  /** Reads all older pages again, after a while in which more may change. */
  #readAgain(wait: number): void {
    this.#timer ??= setTimeout(async () => {
      const changes = this.#changes;
      const isRead = await this.#refresh().catch(() => false);
      this.#timer = undefined;
      // An answer that was on its way may not hold what has changed meanwhile.
      const isCurrent = isRead && changes === this.#changes;
      if (!isCurrent && this.#isOpen) this.#readAgain(AGAIN_MS);
    }, wait);
  }

  /** Tells whether the items are now as the server has them. */
  async #refresh(): Promise<boolean> {
    const was = this.#older;
    if (!was) return true;
    const first = this.#source.first();
    if (!first) return false;
    const items: T[] = [];
    let { next } = first;
    while (next !== 0n && items.length < was.items.length) {
      const page = await this.#source.load(next, was.items.length - items.length);
      items.push(...page.items);
      next = page.next;
    }
    // What was pushed out or read meanwhile is not among them, nor does what is being read follow on them.
    if (this.#older !== was || this.loading) return false;
    this.#older = keep(was, { items, next });
    return true;
  }

  get items(): readonly T[] {
    return this.#older?.items ?? [];
  }

  get next(): bigint {
    return this.#older?.next ?? this.#source.first()?.next ?? 0n;
  }

  async more(): Promise<void> {
    const { next } = this;
    if (this.loading || next === 0n) return;
    const life = this.#life;
    this.loading = true;
    this.problem = "";
    // From now on, what the first page pushes out is kept.
    this.#older ??= { items: [], next };
    try {
      const page = await this.#source.load(next);
      if (life === this.#life)
        this.#older = { items: [...this.items, ...page.items], next: page.next };
    } catch (error) {
      if (life === this.#life) this.problem = message(error);
    }
    if (life === this.#life) this.loading = false;
  }

  #follow(former: Page<T> | undefined, newer: Page<T> | undefined): void {
    if (!this.#older) return;
    const out = pushedOut(former?.items ?? [], newer?.items ?? [], this.#source.keyOf);
    if (out) this.#older = { items: [...out, ...this.#older.items], next: this.#older.next };
    else this.#forget();
  }

  #forget(): void {
    this.#life++;
    this.#older = undefined;
    this.loading = false;
    this.problem = "";
  }
}
