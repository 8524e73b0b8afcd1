import type { UnsavedWork } from "../../bridge/records";

const WEIGHTIEST_FIRST: UnsavedWork[] = ["edits", "requests", "parts", "words"];

const held = new Map<object, UnsavedWork>();
let told: UnsavedWork = "";

/** Has the application wait with quitting while `holder` holds work that would go with the page. */
export function holdWork(holder: object, work: UnsavedWork): void {
  if (work) held.set(holder, work);
  else held.delete(holder);
  const all = [...held.values()];
  const now = WEIGHTIEST_FIRST.find((one) => all.includes(one)) ?? "";
  if (now === told) return;
  told = now;
  window.quarn.unsaved(now);
}
