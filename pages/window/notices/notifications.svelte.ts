import { untrack } from "svelte";
import type { ListNotificationsResponse, Notification } from "../../../protocol";
import { track } from "../../data/analytics.svelte";
import { computer } from "../../data/computer.svelte";
import { say } from "../../kit/say";
import { type Freshness, freshOf } from "../../server/freshness";
import { live } from "../../server/live.svelte";
import { Slot } from "../../server/slot.svelte";
import { inbox } from "../../server/transport";
import { answerFacts, firstLine, heardAs, isOpen, waitsOnYou } from "./notices";

const MOST = 50;
/** The longest text of a system notification. */
const LONGEST_BODY = 200;

/** The server's notices and questions. */
export class Notifications {
  readonly slot = new Slot<ListNotificationsResponse>();
  /** The bell's popover is open. */
  shown = $state(false);
  /** The hash of the picture shown large over the window; empty when none. */
  zoomed = $state("");
  /** The ids of those that popped out, top first. */
  popped = $state.raw<string[]>([]);

  open = $derived(this.#all.filter(isOpen));
  earlier = $derived(this.#all.filter((notice) => !isOpen(notice)));
  /** How many wait on the person. */
  waiting = $derived(this.open.filter(waitsOnYou).length);
  popping = $derived(
    this.popped.flatMap((id) => this.open.find((notice) => notice.id === id) ?? []),
  );

  get #all(): Notification[] {
    return this.slot.data?.notifications ?? [];
  }

  get known(): boolean {
    return this.slot.data !== undefined;
  }

  get fresh(): Freshness {
    return freshOf(this.slot, live);
  }

  /** Takes one out of those that popped out, or all. */
  unpop(id?: string): void {
    this.popped = id === undefined ? [] : this.popped.filter((other) => other !== id);
  }

  refresh(): Promise<void> {
    return this.slot.request(() => inbox.listNotifications({ limit: MOST }));
  }

  async answer(id: string, choice: string, where: string): Promise<void> {
    const { device } = computer();
    const { title = "" } = this.#all.find((notice) => notice.id === id) ?? {};
    await this.slot.change(
      (list) => ({
        ...list,
        notifications: list.notifications.map((notice) =>
          notice.id === id
            ? { ...notice, state: "answered", answer: choice, answeredOn: device }
            : notice,
        ),
      }),
      () => inbox.answerNotification({ id, choice, device }),
    );
    say(`Answered: ${title}`);
    track("notification_answered", { ...answerFacts(id, choice), where });
  }

  async see(ids: string[]): Promise<void> {
    if (ids.length === 0) return;
    await inbox.seeNotifications({ ids });
    await this.refresh();
  }
}

export const notifications = new Notifications();

/** Tells each open notification once, but none that was there when the page began. */
class Teller {
  readonly #told = new Set<string>();
  #primed = false;

  fresh(open: Notification[]): Notification[] {
    const news = open.filter(({ id }) => !this.#told.has(id));
    for (const { id } of news) this.#told.add(id);
    const told = this.#primed ? news : [];
    this.#primed = true;
    return told;
  }
}

const teller = new Teller();

/**
 * Keeps the list read and tells of new notifications: as notifications of the system when `alert`
 * is on, else as pop-outs in the window.
 */
export function watchNotifications(alert: boolean): () => void {
  return $effect.root(() => {
    $effect(() => {
      void live.notifications;
      if (live.connected) void notifications.refresh();
    });
    $effect(() => {
      if (!notifications.known) return;
      const { open } = notifications;
      const news = teller.fresh(open);
      untrack(() => (alert ? raise(news, open) : pop(news)));
    });
  });
}

function raise(news: Notification[], open: Notification[]): void {
  for (const { id, title, body } of news)
    window.quarn.notify(title, firstLine(body, LONGEST_BODY), id);
  window.quarn.keepNotices(open.map(({ id }) => id));
}

function pop(news: Notification[]): void {
  for (const notice of news)
    for (const words of heardAs(notice, live.printer(notice.printerId)?.name)) say(words);
  if (news.length === 0 || notifications.shown) return;
  notifications.popped = [...news.map(({ id }) => id).reverse(), ...notifications.popped];
}
