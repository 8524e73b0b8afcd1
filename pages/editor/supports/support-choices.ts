/*
 * Turns the shared support rules into the options for a bed and for a part, and puts a part's
 * painted supports into words.
 */
import type { SupportPaint } from "../../../protocol";
import { supportChoices } from "../../../rules/support-kinds";
import { plural } from "../../data/formats";

const choices = supportChoices.map(({ key, label, icon }) => ({ value: key, label, icon }));

/** A bed's choices. */
export const supportOptions = choices.map((choice) =>
  choice.value === "off" ? { ...choice, label: "No supports" } : choice,
);

/** The choices of a part on its bed. */
export const partSupportOptions = [
  { value: "bed", label: "As the bed", icon: "supports.bed" } as const,
  ...choices,
];

/** Where supports were painted on a part. */
export function paintWords({ belowMm, triangles, faces, blocked }: SupportPaint): string {
  const words: string[] = [];
  // Just the first kind that is set is told: height, then triangles, then faces.
  if (belowMm > 0) words.push(`below ${belowMm} mm`);
  else if (triangles.length > 0) words.push(`by hand on ${plural(triangles.length, "triangle")}`);
  else if (faces.length > 0) {
    words.push(`under ${faces.length === 1 ? "face" : "faces"} ${faces.join(", ")}`);
  }
  // Stands apart from that choice, so blocked triangles are told even alone; with nothing painted
  // the text stays empty.
  if (blocked.length > 0) words.push(`kept off ${plural(blocked.length, "triangle")}`);
  return words.join(", ");
}
