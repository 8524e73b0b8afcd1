import { recallJson, remember } from "../data/page-storage";

// Parts that were put on a bed while it could not be told how they print best. They are to be turned
// once it can, which may be after the application was started anew.

const KEY = "quarn.editor.unturned";
const MOST = 1000;

export function unturnedParts(): ReadonlySet<string> {
  const kept = recallJson(KEY);
  return new Set(Array.isArray(kept) ? kept : []);
}

export function keepUnturned(ids: readonly string[]): void {
  remember(KEY, JSON.stringify([...unturnedParts(), ...ids].slice(-MOST)));
}
