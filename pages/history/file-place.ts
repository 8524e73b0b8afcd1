import type { MenuItem } from "../../bridge/records";
import type { FilePlace } from "../../protocol";
import { computer, fileManager } from "../data/computer.svelte";

/** What can be copied of where a file is; empty when nothing is known. */
export function copyable({ path, elsewhere }: FilePlace): string {
  return path || elsewhere;
}

export function copyLabel({ path }: FilePlace): string {
  return path ? "Copy path" : "Copy location";
}

/** This computer keeps the file, so its file manager can show it. */
export function revealable({ path, missing }: FilePlace): boolean {
  return computer().hosting && path !== "" && !missing;
}

export function revealLabel(): string {
  return `Show in ${fileManager()}`;
}

export function reveal({ path }: FilePlace): void {
  window.quarn.reveal(computer().device, path);
}

/** What the context menu of a kept file offers; without a place, only to save it. */
export function keptMenu(place: FilePlace | undefined): MenuItem[] {
  const items = [{ id: "download", label: "Download…" }];
  if (place && copyable(place)) items.push({ id: "copy", label: copyLabel(place) });
  if (place && revealable(place)) items.push({ id: "reveal", label: revealLabel() });
  return items;
}
