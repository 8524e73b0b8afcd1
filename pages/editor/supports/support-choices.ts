import { type SupportPaint, Supports } from "../../../protocol";
import { plural } from "../../data/formats";

type SupportKey = "off" | "normal" | "tree";

export function supportKey(supports: Supports): SupportKey {
  if (supports === Supports.TREE) return "tree";
  return supports === Supports.NORMAL ? "normal" : "off";
}

export function supportsOf(key: string): Supports {
  if (key === "tree") return Supports.TREE;
  return key === "normal" ? Supports.NORMAL : Supports.OFF;
}

/** A bed's choices. */
export const supportOptions = [
  { value: "off", label: "No supports", icon: "supports.none" },
  { value: "normal", label: "Normal", icon: "supports" },
  { value: "tree", label: "Tree", icon: "supports.tree" },
] as const;

/** The choices of a part on its bed. */
export const partSupportOptions = [
  { value: "bed", label: "As the bed", icon: "supports.bed" },
  { value: "off", label: "None", icon: "supports.none" },
  { value: "normal", label: "Normal", icon: "supports" },
  { value: "tree", label: "Tree", icon: "supports.tree" },
] as const;

/** Where supports were painted on a part. */
export function paintWords({ belowMm, triangles, faces, blocked }: SupportPaint): string {
  const words: string[] = [];
  if (belowMm > 0) words.push(`below ${belowMm} mm`);
  else if (triangles.length > 0) words.push(`by hand on ${plural(triangles.length, "triangle")}`);
  else if (faces.length > 0) {
    words.push(`under ${faces.length === 1 ? "face" : "faces"} ${faces.join(", ")}`);
  }
  if (blocked.length > 0) words.push(`kept off ${plural(blocked.length, "triangle")}`);
  return words.join(", ");
}
