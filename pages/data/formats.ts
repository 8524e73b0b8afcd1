/** Milliseconds since 1970; the server's times are 64-bit integers. */
export type Time = number | bigint;

const DAY_MS = 86_400_000;

export function plural(n: Time, one: string, many = `${one}s`): string {
  return `${n} ${Number(n) === 1 ? one : many}`;
}

export function duration(seconds: Time | undefined): string {
  const s = Number(seconds ?? 0);
  if (!(s > 0)) return "—";
  const m = Math.round(s / 60);
  if (m < 1) return `${Math.round(s)} s`;
  if (m < 60) return `${m} min`;
  const rest = m % 60;
  const hours = `${Math.floor(m / 60)} h`;
  return rest === 0 ? hours : `${hours} ${rest} min`;
}

export function minutes(m: number): string {
  return duration(m * 60);
}

export function size(bytes: Time): string {
  let n = Number(bytes);
  if (n < 1000) return `${n} bytes`;
  let unit = "";
  for (unit of ["KB", "MB", "GB"]) {
    n /= 1000;
    if (n < 1000) break;
  }
  return `${short(n)} ${unit}`;
}

export function grams(g: number | undefined): string {
  return g ? `${short(g)} g` : "—";
}

function mm(v: number): string {
  return short(v);
}

export function dims(x: number, y: number, z: number): string {
  return `${mm(x)} × ${mm(y)} × ${mm(z)} mm`;
}

export function temp(c: number): string {
  return `${Math.round(c)}°`;
}

function short(n: number): string {
  return n < 10 ? n.toFixed(1) : String(Math.round(n));
}

/** Writes dates in one way, made at its first use: that takes long, and a page that opens needs few. */
export function dateFormat(options: Intl.DateTimeFormatOptions) {
  let made: Intl.DateTimeFormat | undefined;
  return {
    format(at?: Date | number): string {
      made ??= new Intl.DateTimeFormat("en-US", { ...options, timeZone: "UTC" });
      // It would keep to the time zone in which it was made, where the computer may no longer be.
      const date = new Date(at ?? Date.now());
      return made.format(date.getTime() - date.getTimezoneOffset() * 60_000);
    },
  };
}

export const monthAndDay = dateFormat({ month: "short", day: "numeric" });
export const monthDayAndYear = dateFormat({
  month: "short",
  day: "numeric",
  year: "numeric",
});

export function clockTime(ms: Time): string {
  const at = new Date(Number(ms));
  const [hour, minute] = [at.getHours(), at.getMinutes()];
  return `${hour % 12 || 12}:${String(minute).padStart(2, "0")} ${hour < 12 ? "am" : "pm"}`;
}

/** Words that no line breaks apart. */
export const unbroken = (words: string): string => words.replaceAll(" ", "\u00a0");

/** The day and the time; with `now` given, how long ago that is too. */
export function dateTime(ms: Time, now?: Time): string {
  const at = Number(ms);
  if (!at) return "Not known";
  const today = new Date(now === undefined ? Date.now() : Number(now));
  const sameYear = new Date(at).getFullYear() === today.getFullYear();
  const day = (sameYear ? monthAndDay : monthDayAndYear).format(at);
  const words = `${day}, ${clockTime(at)}`;
  return now === undefined ? words : `${words} (${ago(at, now)})`;
}

/** How long ago, to the second while recent; nothing for what is a day past. */
export function lately(ms: Time, now: Time): string | undefined {
  const s = Math.max(0, Math.round((Number(now) - Number(ms)) / 1000));
  if (s < 5) return "just now";
  if (s < 60) return `${s} s ago`;
  const m = Math.round(s / 60);
  if (m < 60) return `${m} min ago`;
  const h = Math.round(m / 60);
  return h < 24 ? `${h} h ago` : undefined;
}

export function ago(ms: Time, now: Time): string {
  const words = lately(ms, now);
  if (words) return words;
  const days = daysFrom(ms, now);
  // Late in the evening, shortly after midnight rounds to a whole day and is still today.
  if (days === 0) return "24 h ago";
  if (days === 1) return "yesterday";
  if (days < 31) return `${days} days ago`;
  if (days < 365) return `${plural(Math.floor(days / 30), "month")} ago`;
  return `${plural(Math.floor(days / 365), "year")} ago`;
}

/** How many midnights lie between two moments; days of 23 and 25 hours count as one too. */
export function daysFrom(from: Time, to: Time): number {
  const midnight = (ms: Time) => new Date(Number(ms)).setHours(0, 0, 0, 0);
  return Math.round((midnight(to) - midnight(from)) / DAY_MS);
}

export function finishAt(m: number, now: Time): string {
  return clockTime(Number(now) + m * 60_000);
}

/** The text of any error, without what the bridge or the protocol puts before it. */
export function message(error: unknown): string {
  const text = error instanceof Error ? error.message : String(error);
  return text
    .replace(/^Error invoking remote method '[^']*': (?:Error: )?/, "")
    .replace(/^\[[a-z_]+\] /, "");
}

/** Why something failed, with its name. */
export function reasonFor(name: string, why: string): string {
  return why.includes(name) ? why : `${name}: ${why}`;
}

/** The text with a capital first letter. */
export function sentence(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}

/** As in "Alder, Birch or Cedar". */
export function orWords(names: string[]): string {
  if (names.length < 2) return names[0] ?? "";
  return `${names.slice(0, -1).join(", ")} or ${names.at(-1)}`;
}

/** A problem's title and details: a short reason is the title by itself. */
export function pointOf(
  what: string,
  why: string,
  longest = 80,
): { title: string; details: string[] } {
  const reason = why.trim();
  if (reason !== "" && reason.length <= longest) return { title: reason, details: [] };
  return { title: what, details: reason ? [reason] : [] };
}

const TRIES = "First Second Third Fourth Fifth Sixth Seventh Eighth Ninth Tenth".split(" ");

export function tryName(attempt: number): string {
  const name = TRIES[attempt - 1];
  return name ? `${name} try` : `Try number ${attempt}`;
}
