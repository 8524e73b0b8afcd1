import type { JobCheck, JobFrame, Timelapse } from "../../protocol";
import { clockTime, dateTime } from "../data/formats";
import type { Look } from "../data/state-badges";
import { fileName } from "../prints/prints-csv";

/** What a person answered when they were asked about a print. */
const ANSWERS: Record<string, string> = {
  keep: "Kept printing",
  pause: "Paused",
  stop: "Stopped, on to the next",
  again: "Stopped, printed again",
  handled: "Cleared by hand",
  "handled-again": "Cleared, printed again",
  expired: "No answer",
};

/** What came of asking the person about a look; nothing when they were not asked. */
export function answerLook({ alerted, answer }: JobCheck): Look | undefined {
  if (!alerted) return undefined;
  if (!answer) return { label: "Asked you", tone: "orange" };
  const words = Object.hasOwn(ANSWERS, answer) ? ANSWERS[answer] : undefined;
  return { label: words ?? answer, tone: "neutral" };
}

/** Who answered a look, and when; nothing while nobody has. */
export function answeredWords({ answeredBy, answeredAt }: JobCheck): string {
  return answeredBy && `Answered by ${answeredBy}, ${dateTime(answeredAt)}`;
}

export function dollars(cost: number): string {
  return `$${cost.toFixed(4)}`;
}

export function spent(checks: readonly JobCheck[]): string {
  return dollars(checks.reduce((sum, { cost }) => sum + cost, 0));
}

/** The place of the picture shown: the newest until one was chosen. */
export function momentShown(chosen: number | undefined, count: number): number {
  return Math.min(chosen ?? count - 1, count - 1);
}

export function momentWords({ at, layer, percent }: JobFrame): string {
  return `${clockTime(at)} · layer ${layer} · ${percent}%`;
}

export function pictureName(print: string, { layer }: JobFrame): string {
  return `${base(print)} layer ${layer}.jpg`;
}

export function videoName(print: string, { name }: Timelapse): string {
  return `${base(print)}.${name.split(".").pop()}`;
}

/** Where the video comes from, and where else it still is. */
export function recordedWords({ printerPath }: Timelapse, printer: string): string {
  const card = printerPath && `, and still on its card at ${printerPath}`;
  return `Recorded by ${printer || "the printer"}, one frame a layer${card}.`;
}

function base(print: string): string {
  return fileName(print || "print");
}
