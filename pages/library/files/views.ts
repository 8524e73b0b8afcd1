/*
 * Names the ways an item browser can show its items and the sizes of its pictures, also used to
 * check what is read back from storage.
 */
import type { IconName } from "../../kit/icons";

export type ViewName = "list" | "icons" | "tree";
export type SizeName = "small" | "medium" | "large";

export const VIEWS: readonly { value: ViewName; label: string; icon: IconName }[] = [
  { value: "list", label: "As a list", icon: "list.bullet" },
  { value: "icons", label: "As pictures", icon: "square.grid.2x2" },
  { value: "tree", label: "As a tree", icon: "list.bullet.indent" },
];

export const SIZES: readonly SizeName[] = ["small", "medium", "large"];
