let held = false;

if (typeof window !== "undefined") {
  const note = (event: Event) => {
    held = event.type === "pointerdown";
  };
  for (const type of ["pointerdown", "pointerup", "pointercancel"])
    addEventListener(type, note, { capture: true, passive: true });
}

/**
 * Waits for the end of a press, if there is one. Leaving a field begins with a press elsewhere, which
 * would miss what it is for if that moved meanwhile.
 */
export function afterPress(): Promise<void> {
  if (!held) return Promise.resolve();
  return new Promise((done) => {
    // The click comes right after the pointer is up.
    const end = () => setTimeout(done);
    for (const type of ["pointerup", "pointercancel"]) addEventListener(type, end, { once: true });
  });
}
