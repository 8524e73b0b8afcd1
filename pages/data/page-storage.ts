// The page's local key-value store. A browser may refuse it or have no room left:
// then nothing was kept, and the page goes on without.

export function recall(key: string): string | undefined {
  try {
    return localStorage.getItem(key) ?? undefined;
  } catch {
    return undefined;
  }
}

export function remember(key: string, text: string): void {
  try {
    localStorage.setItem(key, text);
  } catch {}
}

export function forget(key: string): void {
  try {
    localStorage.removeItem(key);
  } catch {}
}

/** The JSON kept under a key, or undefined where there is none that can be read. */
export function recallJson(key: string): unknown {
  try {
    return JSON.parse(recall(key) ?? "");
  } catch {
    return undefined;
  }
}

/** Calls back whenever another page changes what is kept under the key. */
export function whenKept(key: string, changed: () => void): () => void {
  const heard = (event: StorageEvent) => {
    // The key is null when everything was cleared.
    if (event.key === key || event.key === null) changed();
  };
  addEventListener("storage", heard);
  return () => removeEventListener("storage", heard);
}
