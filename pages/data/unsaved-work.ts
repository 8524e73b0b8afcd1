import type { UnsavedWork } from "../../bridge/records";

const held = new Map<object, UnsavedWork>();
let told: UnsavedWork = "";

/** Has the application wait with quitting while `holder` holds work that would go with the page. */
export function holdWork(holder: object, work: UnsavedWork): void {
  if (work) held.set(holder, work);
  else held.delete(holder);
  const all = [...held.values()];
  const now = all.includes("edits") ? "edits" : (all[0] ?? "");
  if (now === told) return;
  told = now;
  window.quarn.unsaved(now);
}
