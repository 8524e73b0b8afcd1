import type { Notification } from "../../protocol";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { ownApp } from "../settings/settings";
import { plain, type Table } from "../table";

const ANSWER_MS = 10_000;

/** A try that failed is followed by the next after this long, then after four times as long, … */
const AGAIN_MS = 5000;
const AGAIN_MOST_MS = 3_600_000;

/** What nobody got within this time is no news any more. */
const GIVEN_UP_MS = 24 * 3_600_000;

/** One failure may be a moment's; so many in a row are told. */
const TOLD_AFTER = 2;

/** A notification on its way to the person's own app. */
interface Unsent {
  id: string;
  tries: number;
  nextAt: number;
}

/** Sends every notification to the app that the person named, until it has taken it. */
class Sending {
  readonly #quarn: Quarn;
  readonly #unsent: Table<Unsent>;
  readonly #failed;
  #isBusy = false;

  constructor(quarn: Quarn) {
    this.#quarn = quarn;
    this.#unsent = quarn.records.table("unsent notifications", plain());
    this.#failed = quarn.note("sending failed", { times: 0, why: "" });
  }

  /** Why notifications do not arrive; empty while they do. */
  get problem(): string {
    const { times, why } = this.#failed.value;
    return times < TOLD_AFTER ? "" : why;
  }

  add(id: string): void {
    if (ownApp(this.#quarn)) this.#unsent.put({ id, tries: 0, nextAt: 0 });
  }

  /** There is another app, or none any more. */
  startAnew(): void {
    this.#failed.value = { times: 0, why: "" };
    for (const { id } of this.#unsent.list()) {
      this.#unsent.delete(id);
      this.add(id);
    }
  }

  async sendNext(): Promise<void> {
    const quarn = this.#quarn;
    const app = ownApp(quarn);
    const now = quarn.clock.now();
    // None waits longer than the most, unless the clock was set back.
    const isDue = ({ nextAt }: Unsent) => nextAt <= now || nextAt > now + AGAIN_MOST_MS;
    const next = this.#unsent.list().find(isDue);
    if (!app || !next || this.#isBusy) return;
    const notice = quarn.notifications.get(next.id);
    // What was dealt with meanwhile would only send the person looking.
    if (notice?.state !== "open" || now - Number(notice.createdAt) > GIVEN_UP_MS) {
      this.#unsent.delete(next.id);
      return;
    }
    this.#isBusy = true;
    const why = await send(app, notice, quarn.identity.name);
    this.#isBusy = false;
    // What came of an address that was changed meanwhile tells nothing of the new one.
    if (quarn.isClosed || this.#unsent.get(next.id) !== next) return;
    quarn.change(() => {
      const times = why ? this.#failed.value.times + 1 : 0;
      if (times || this.#failed.value.times) this.#failed.value = { times, why };
      if (!why) {
        this.#unsent.delete(next.id);
        return;
      }
      const wait = Math.min(AGAIN_MOST_MS, AGAIN_MS * 4 ** next.tries);
      this.#unsent.put({ ...next, tries: next.tries + 1, nextAt: quarn.clock.now() + wait });
    });
  }
}

export const sendingOf = once((quarn) => new Sending(quarn));

/** Posts a notification as JSON; gives why it was not taken, or an empty text. */
async function send(
  { address, key }: { address: string; key: string },
  { id, kind, title, body, urgent, choices, createdAt }: Notification,
  from: string,
): Promise<string> {
  const { host } = new URL(address);
  const answers = choices.map(({ label }) => label);
  const at = new Date(Number(createdAt)).toISOString();
  try {
    const answer = await fetch(address, {
      method: "POST",
      headers: { "Content-Type": "application/json", Authorization: `Bearer ${key}` },
      body: JSON.stringify({ id, from, at, kind, title, body, urgent, answers }),
      // The key is for this address alone.
      redirect: "manual",
      signal: AbortSignal.timeout(ANSWER_MS),
    });
    await answer.body?.cancel();
    if (answer.ok) return "";
    if (answer.status === 401 || answer.status === 403) return `${host} does not take the key`;
    return `${host} answered ${answer.status}`;
  } catch {
    return `${host} does not answer`;
  }
}
