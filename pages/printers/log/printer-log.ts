/*
 * Prepares a printer's log for display. Readings are joined by `mergeEvents`, which drops repeats
 * and sorts newest first, and `byDay` relies on that order to cut them into days. The table of
 * kinds gives each line its look, and the filters name the same kinds. `logSignature` condenses
 * the printer's state into a text, so that comparing two of them tells whether the log needs
 * reading again.
 */
import type { Printer, PrinterEvent } from "../../../protocol";
import { clockTime, dateFormat, type Time } from "../../data/formats";
import type { IconName } from "../../kit/icons";

interface KindLook {
  label: string;
  icon: IconName;
  tone: "green" | "red" | "gray" | "neutral";
}

const kinds: Record<string, KindLook> = {
  online: { label: "Online", icon: "power", tone: "green" },
  offline: { label: "Offline", icon: "power", tone: "gray" },
  state: { label: "State", icon: "printer", tone: "neutral" },
  error: { label: "Fault", icon: "exclamationmark.triangle", tone: "red" },
  cleared: { label: "Fault cleared", icon: "checkmark.circle", tone: "green" },
  codes: { label: "Fault set aside", icon: "eye.slash", tone: "neutral" },
  filament: { label: "Filament change", icon: "arrow.triangle.2.circlepath", tone: "neutral" },
  command: { label: "Command", icon: "terminal", tone: "neutral" },
  plate: { label: "Plate", icon: "tray", tone: "neutral" },
  buildplate: { label: "Build plate", icon: "square", tone: "neutral" },
  broken: { label: "Broken", icon: "xmark.octagon", tone: "red" },
  mended: { label: "Mended", icon: "checkmark.circle", tone: "green" },
  control: { label: "Control", icon: "lock", tone: "neutral" },
  firmware: { label: "Firmware", icon: "info.circle", tone: "neutral" },
  reading: { label: "Reading", icon: "thermometer", tone: "neutral" },
};

export function kindLook(kind: string): KindLook {
  // The check for an own key keeps inherited names such as "constructor" from being taken for a
  // kind. Unknown kinds show their raw name.
  if (Object.hasOwn(kinds, kind)) return kinds[kind] as KindLook;
  return { label: kind, icon: "info.circle", tone: "neutral" };
}

/** What the log can be narrowed to; no kinds mean every kind. */
export const logFilters: { value: string; label: string; kinds: readonly string[] }[] = [
  { value: "all", label: "Everything", kinds: [] },
  {
    value: "faults",
    label: "Faults and breakages",
    kinds: ["error", "cleared", "codes", "broken", "mended"],
  },
  {
    value: "connection",
    label: "Connection",
    kinds: ["online", "offline", "control", "firmware"],
  },
  { value: "states", label: "States and plate", kinds: ["state", "plate"] },
  { value: "buildplates", label: "Build plates", kinds: ["buildplate"] },
  { value: "filament", label: "Filament changes", kinds: ["filament"] },
  { value: "commands", label: "Commands", kinds: ["command"] },
  { value: "readings", label: "Hourly readings", kinds: ["reading"] },
];

export function kindsOf(filter: string): string[] {
  // The copy keeps callers from changing the shared table. An unknown filter gives an empty list,
  // the same as "all".
  return [...(logFilters.find(({ value }) => value === filter)?.kinds ?? [])];
}

export function eventKey({ at, kind, by, text }: PrinterEvent): string {
  // Lines are the same when time, kind, author and text all agree; two that differ in the author
  // alone both stay.
  return [at, kind, by, text].join("|");
}

/** Lines of several readings as one log, newest first, each line once. */
export function mergeEvents(...lists: readonly PrinterEvent[][]): PrinterEvent[] {
  const lines = new Map<string, PrinterEvent>();
  for (const line of lists.flat()) {
    const key = eventKey(line);
    if (!lines.has(key)) lines.set(key, line);
  }
  // The times are bigint, but a sort needs a number. Subtracting first keeps the difference exact,
  // and only then is it converted.
  return [...lines.values()].sort((a, b) => Number(b.at - a.at));
}

const weekday = { weekday: "long", month: "short", day: "numeric" } as const;
const dayOfYear = dateFormat(weekday);
const dayOfAnyYear = dateFormat({ ...weekday, year: "numeric" });

/**
 * Months count from 0, hence the 1. The parts are not padded, as in "2026-1-6", so keys are fit
 * for comparing but not for sorting.
 */
const dayKey = (at: Date) => `${at.getFullYear()}-${at.getMonth() + 1}-${at.getDate()}`;

function dayLabel(time: Time, now: Time): string {
  const day = new Date(Number(time));
  const today = new Date(Number(now));
  if (dayKey(day) === dayKey(today)) return "Today";
  // Day 0 rolls back into the month before, so on 1 March this is the last of February. Taking off
  // 24 hours could miss the day when the clocks change.
  const yesterday = new Date(today.getFullYear(), today.getMonth(), today.getDate() - 1);
  if (dayKey(day) === dayKey(yesterday)) return "Yesterday";
  // The year is named only when it is not the current one.
  return (day.getFullYear() === today.getFullYear() ? dayOfYear : dayOfAnyYear).format(day);
}

interface LogDay {
  key: string;
  label: string;
  lines: PrinterEvent[];
}

export function byDay(lines: readonly PrinterEvent[], now: Time): LogDay[] {
  const days: LogDay[] = [];
  for (const line of lines) {
    const key = dayKey(new Date(Number(line.at)));
    const last = days.at(-1);
    // Only the latest group is compared, so lines must come sorted by time; otherwise one day
    // would appear twice.
    if (last?.key === key) last.lines.push(line);
    else days.push({ key, label: dayLabel(line.at, now), lines: [line] });
  }
  return days;
}

export function atTime({ at }: PrinterEvent): string {
  return clockTime(at);
}

/** Changes whenever something of a printer has changed that its log tells of. */
export function logSignature(p: Printer): string {
  // A field belongs here when its change adds to the log. One that changes constantly would make
  // the log look out of date each time. A missing build plate counts as an empty id and side 0.
  return [
    p.online,
    p.status,
    p.controlAllowed,
    p.firmware,
    p.plateClear,
    p.plateChangedAt,
    p.buildPlate?.id ?? "",
    p.buildPlate?.side ?? 0,
    p.broken?.at ?? 0,
    p.errors.map(({ code }) => code).join(","),
    p.codesAside.join(","),
  ].join("|");
}
