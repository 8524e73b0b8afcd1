import { invalid } from "../refusals";

const HOUR = 3_600_000;
const DAY = 24 * HOUR;

/** Tells days and hours as a clock in that time zone does. */
export class Zone {
  readonly #clock: Intl.DateTimeFormat;
  readonly #offsets = new Map<number, number>();

  constructor(zone: string) {
    const fields = { year: "numeric", month: "numeric", day: "numeric" } as const;
    const time = {
      hour: "numeric",
      minute: "numeric",
      second: "numeric",
      hourCycle: "h23",
    } as const;
    const timeZone = zone || "UTC";
    try {
      this.#clock = new Intl.DateTimeFormat("en-US", { ...fields, ...time, timeZone });
    } catch {
      throw invalid(`There is no time zone “${zone}”`);
    }
  }

  /** How far its clock is ahead at that time. */
  offset(at: number): number {
    // It changes on the hour at most.
    const hour = Math.floor(at / HOUR);
    const known = this.#offsets.get(hour);
    if (known !== undefined) return known;
    const parts = Object.fromEntries(
      this.#clock.formatToParts(hour * HOUR).map(({ type, value }) => [type, Number(value)]),
    );
    const { year = 0, month = 1, day = 1, minute = 0, second = 0 } = parts;
    const shown = Date.UTC(year, month - 1, day, parts.hour, minute, second);
    const offset = shown - hour * HOUR;
    this.#offsets.set(hour, offset);
    return offset;
  }

  /** The start of the day that `at` lies in. */
  dayOf(at: number): number {
    const midnight = Math.floor((at + this.offset(at)) / DAY) * DAY;
    const guess = midnight - this.offset(at);
    return midnight - this.offset(guess);
  }

  /** The starts of all days from that of `from` to that of `to`. */
  days(from: number, to: number): number[] {
    const days = [this.dayOf(from)];
    for (let day = this.dayOf(from); ; ) {
      // A day has 23 to 25 hours.
      day = this.dayOf(day + DAY + 2 * HOUR);
      if (day > to) return days;
      days.push(day);
    }
  }

  nextHour(at: number): number {
    const offset = this.offset(at);
    return (Math.floor((at + offset) / HOUR) + 1) * HOUR - offset;
  }

  /** The hour of the week from 0, Sunday's first. */
  weekHour(at: number): number {
    const local = new Date(at + this.offset(at));
    return local.getUTCDay() * 24 + local.getUTCHours();
  }
}
