import type { IconName } from "../kit/icons";

interface Place {
  label: string;
  icon: IconName;
  path: string;
}

/** The sidebar's groups; one without a title is named by its only place. */
export const GROUPS: { title?: string; places: Place[] }[] = [
  { places: [{ label: "Printers", icon: "printer", path: "/printers" }] },
  { places: [{ label: "Queue", icon: "square.stack", path: "/queue" }] },
  {
    title: "Library",
    places: [
      { label: "Beds", icon: "tray", path: "/library/beds" },
      { label: "Parts", icon: "cube", path: "/library/parts" },
    ],
  },
  { places: [{ label: "History", icon: "clock", path: "/history" }] },
];

/** The place in the sidebar that a route belongs to, without its leading "/". */
export function sectionOf([top = "printers", second]: string[]): string {
  if (top === "library") return second === "parts" ? "library/parts" : "library/beds";
  if (top === "bed") return "library/beds";
  if (top === "job" || top === "uid") return "history";
  return top;
}

/** A page is built anew when this changes, and only then. */
export function pageKey(parts: string[]): string {
  const [top = "printers"] = parts;
  if (top === "bed") return top;
  return [top, ...parts.slice(1, top === "library" ? 3 : 2)].join("/");
}
