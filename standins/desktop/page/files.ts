import type { Link } from "./messages";

/**
 * Gives the lookup of a file's path. The page hears of dropped and chosen files only once their
 * paths are known, for it asks at once and the window answers later.
 */
export function knowPaths({ end, tell, take }: Link): (file: File) => string {
  const paths = new WeakMap<File, string>();
  const held = new Map<number, () => void>();
  const raised = new WeakSet<Event>();
  let last = 0;

  const hold = (event: Event, files: FileList, target: EventTarget, again: Event) => {
    event.stopImmediatePropagation();
    event.preventDefault();
    const id = ++last;
    end.files.set(id, [...files]);
    held.set(id, () => {
      raised.add(again);
      target.dispatchEvent(again);
    });
    tell({ kind: "files", id, count: files.length });
  };
  take("paths", ({ id, paths: found }) => {
    end.files.get(id)?.forEach((file, index) => {
      paths.set(file, found[index] ?? "");
    });
    end.files.delete(id);
    held.get(id)?.();
    held.delete(id);
  });

  const onDrop = (event: DragEvent) => {
    const from = event.dataTransfer;
    if (raised.has(event) || !from?.files.length) return;
    // What a drop carries is lost when its event is over.
    const dataTransfer = new DataTransfer();
    for (const file of from.files) dataTransfer.items.add(file);
    const { clientX, clientY, ctrlKey, shiftKey, altKey, metaKey } = event;
    const same = { clientX, clientY, ctrlKey, shiftKey, altKey, metaKey, dataTransfer };
    const again = { ...same, bubbles: true, cancelable: true, composed: true };
    hold(event, dataTransfer.files, event.target ?? document, new DragEvent("drop", again));
  };
  const onChoice = (event: Event) => {
    const input = event.target;
    if (raised.has(event) || !(input instanceof HTMLInputElement) || !input.files?.length) return;
    hold(event, input.files, input, new Event(event.type, { bubbles: true, composed: true }));
  };
  window.addEventListener("drop", onDrop, true);
  window.addEventListener("input", onChoice, true);
  window.addEventListener("change", onChoice, true);
  return (file) => paths.get(file) ?? "";
}
