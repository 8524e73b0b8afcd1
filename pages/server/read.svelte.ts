import { untrack } from "svelte";
import { type Freshness, freshOf } from "./freshness";
import { live } from "./live.svelte";
import { type Load, slotFor } from "./slot.svelte";

/** What was read longer ago is read again when the window comes back. */
const STALE_MS = 60_000;

export interface Source<T> {
  /** Names what is read. Sources with one key share one answer, so they must load the same. */
  key: string;
  load: Load<T>;
}

export interface ReadOptions {
  /** The change stream tells of its changes (the default); pass false for what is only polled. */
  streamed?: boolean;
  /**
   * A group's name. While another key's answer is on its way, the last one of the same group stays
   * on show.
   */
  keep?: () => string;
  /** It is read again whenever this changes. */
  follows?: () => unknown;
  /** Somebody counts these reads, as Onshape does: one that failed is not repeated by itself. */
  counted?: boolean;
  /** It is read again this often, in milliseconds. */
  every?: number;
}

export interface Reader<T> {
  readonly data: T | undefined;
  readonly loaded: boolean;
  /** What is shown belongs to the key before. */
  readonly kept: boolean;
  readonly fresh: Freshness | undefined;
  readonly at: number;
  readonly problem: string;
  readonly detail: string;
  readonly missing: boolean;
  refresh(): Promise<void>;
  change(apply: (value: T) => T, send: () => Promise<unknown>): Promise<void>;
}

/**
 * Follows a list or record of the server for as long as the component that calls this is there.
 * A source of nothing reads and shows nothing.
 */
export function read<T>(
  source: () => Source<T> | undefined,
  { streamed = true, keep, follows, counted = false, every }: ReadOptions = {},
): Reader<T> {
  const current = $derived(source());
  const key = $derived(current?.key);
  const slot = $derived(key === undefined ? undefined : slotFor<T>(key));
  const followed = $derived(follows?.());

  let last: { group: string; data: T; at: number } | undefined;
  const shown = $derived.by(() => {
    if (!slot) return undefined;
    const group = keep?.() ?? "";
    if (slot.data !== undefined) {
      last = { group, data: slot.data, at: slot.at };
      return last;
    }
    return keep && last?.group === group ? last : undefined;
  });
  // Remembers it even while nobody looks.
  if (keep) $effect(() => void shown);
  // Apart from `shown`, so that a new time alone redraws no data.
  const data = $derived(shown?.data);
  const kept = $derived(data !== undefined && slot?.data === undefined);

  const refresh = async () => {
    if (!slot || !current) return;
    slot.isCounted = counted;
    await slot.request(current.load);
  };

  $effect(() => {
    void followed;
    const user = slot;
    return user && untrack(() => mount(user, refresh, every));
  });

  return {
    get data() {
      return data;
    },
    get loaded() {
      return data !== undefined;
    },
    get kept() {
      return kept;
    },
    get fresh() {
      if (!slot) return undefined;
      const stream = streamed ? live : undefined;
      const fresh = freshOf(slot, stream);
      return kept ? { ...fresh, at: Math.max(shown?.at ?? 0, stream?.heardAt ?? 0) } : fresh;
    },
    get at() {
      return slot?.at ?? 0;
    },
    get problem() {
      return slot?.problem ?? "";
    },
    get detail() {
      return slot?.detail ?? "";
    },
    get missing() {
      return slot?.missing ?? false;
    },
    refresh,
    async change(apply, send) {
      if (slot) await slot.change(apply, send);
      else await send();
    },
  };
}

interface Mounted {
  slot: { at: number; users: number };
  refresh: () => Promise<void>;
}

const mounted = new Set<Mounted>();

function mount(slot: Mounted["slot"], refresh: () => Promise<void>, every?: number): () => void {
  const reader = { slot, refresh };
  slot.users++;
  mounted.add(reader);
  addEventListener("focus", back);
  document.addEventListener("visibilitychange", back);
  void refresh();
  const timer = every === undefined ? undefined : setInterval(refresh, every);
  return () => {
    slot.users--;
    mounted.delete(reader);
    clearInterval(timer);
  };
}

/** The window came back: what is shown may be old. */
function back(): void {
  if (document.hidden) return;
  for (const { slot, refresh } of mounted) {
    // Below 0 where the clock was set back.
    if (Math.abs(Date.now() - slot.at) > STALE_MS) void refresh();
  }
}
