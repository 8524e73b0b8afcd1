import { clockTime, dateFormat, dateTime, daysFrom, lately, type Time } from "../data/formats";

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;

const month = dateFormat({ month: "long" });

/** The heading of the group that a past time falls in. */
export function period(ms: Time, now: Time): string {
  const day = new Date(Number(ms));
  const today = new Date(Number(now));
  const days = daysFrom(ms, now);
  if (days <= 0) return "Today";
  if (days === 1) return "Yesterday";
  if (days <= 7) return "Previous 7 Days";
  if (days <= 30) return "Previous 30 Days";
  return day.getFullYear() === today.getFullYear() ? month.format(day) : String(day.getFullYear());
}

/** The day and the time, of which a person would say "Today" and "Yesterday". */
export function relativeDateTime(ms: Time, now: Time = Date.now()): string {
  if (!Number(ms)) return "None";
  const days = daysFrom(ms, now);
  if (days !== 0 && days !== 1) return dateTime(ms);
  return `${days === 0 ? "Today" : "Yesterday"}, ${clockTime(ms)}`;
}

/** How long ago; for what is a day past, when. */
export function age(ms: Time, now: Time): string {
  return lately(ms, now) ?? relativeDateTime(ms, now);
}

/** How long ago in whole minutes, for words that say how fresh something is. */
export function freshAge(ms: Time, now: Time): string {
  const m = Math.floor(Math.max(0, Number(now) - Number(ms)) / MINUTE_MS);
  if (m < 1) return "just now";
  if (m < 60) return `${m} min ago`;
  const h = Math.floor(m / 60);
  return h < 24 ? `${h} h ago` : relativeDateTime(ms, now);
}

/** Milliseconds until `freshAge` says something else, or undefined once it names a date for good. */
export function nextFreshAge(ms: Time, now: Time): number | undefined {
  const passed = Number(now) - Number(ms);
  // Until then it may say "Yesterday".
  if (passed >= 2 * DAY_MS) return undefined;
  const minutes = Math.floor(Math.max(0, passed) / MINUTE_MS) + 1;
  // A timer may fire a little early: 20 ms keep it from finding the old minute.
  return minutes * MINUTE_MS - passed + 20;
}
