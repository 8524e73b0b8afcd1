/**
 * Turns a key press into the act it stands for, handed back for the caller to run, or undefined
 * when the key means nothing here.
 */
interface Keyed {
  readonly chosen: string[];
  escape(): void;
  remove(): void;
  duplicate(): void;
  chooseAll(): void;
  turnChosen(degrees: number): void;
}

/** What a key does in the scene, if anything: a key held down does it once. */
export function keyAction(scene: Keyed, event: KeyboardEvent): (() => void) | undefined {
  const { key, metaKey, ctrlKey, shiftKey } = event;
  const held = metaKey || ctrlKey;
  const any = scene.chosen.length > 0;
  // A repeat gets an empty function, not undefined, so that the caller can still tell it from a
  // key without a meaning.
  const once = (run: () => void) => (event.repeat ? () => {} : run);
  if (key === "Escape") return () => scene.escape();
  if (held && key.toLowerCase() === "a") return () => scene.chooseAll();
  // The keys below act on the chosen parts.
  if (!any) return undefined;
  if (key === "Backspace" || key === "Delete") return once(() => scene.remove());
  if (held && key.toLowerCase() === "d") return once(() => scene.duplicate());
  if (!held && key.toLowerCase() === "r") return once(() => scene.turnChosen(shiftKey ? -90 : 90));
  return undefined;
}
