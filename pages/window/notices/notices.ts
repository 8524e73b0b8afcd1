import type { Notification } from "../../../protocol";
import { ellipsis } from "../../data/names";

export function isOpen({ state }: Notification): boolean {
  return state === "open";
}

/** It asks something, as opposed to plain news. */
export function waitsOnYou({ kind }: Notification): boolean {
  return kind !== "update";
}

/** The first line of a text that says something. */
export function firstLine(text: string, max = 140): string {
  const line = text.split("\n").find((one) => one.trim()) ?? "";
  return ellipsis(line.trim(), max);
}

/** What is heard of a new one, and of which printer it is. */
export function heardAs({ title, body }: Notification, printer = ""): string[] {
  const about = printer && !title.includes(printer) ? `${printer}: ${title}` : title;
  return [about, firstLine(body)].filter(Boolean);
}

function choiceLabel({ choices }: Notification, choice: string): string {
  return choices.find(({ id }) => id === choice)?.label ?? choice;
}

/** What became of a notification that no longer waits. */
export function closedLine(notice: Notification): string {
  if (notice.state === "answered") {
    const where = notice.answeredOn ? ` in ${notice.answeredOn}` : "";
    return `Chose "${choiceLabel(notice, notice.answer)}"${where}`;
  }
  if (notice.state === "expired") return "Nobody answered in time";
  return "quarn took it back: it was no longer needed";
}

export function closedBadge({ state }: Notification): string {
  if (state === "answered") return "Answered";
  return state === "expired" ? "Expired" : "Not needed";
}

const choices = ["keep", "pause", "stop", "again", "handled", "handled-again", "resume"];

/** An answer as analytics take it: no words of the person's or the server's own. */
export function answerFacts(id: string, choice: string): { about: string; choice: string } {
  return {
    about: /^quarn-(check|pause|ended)-/.exec(id)?.[1] ?? "other",
    choice: choices.includes(choice) ? choice : "other",
  };
}
