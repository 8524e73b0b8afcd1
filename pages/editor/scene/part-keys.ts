interface Keyed {
  readonly chosen: string[];
  escape(): void;
  remove(): void;
  duplicate(): void;
  chooseAll(): void;
  turnChosen(degrees: number): void;
}

/** What a key does in the scene, if anything. */
export function keyAction(scene: Keyed, event: KeyboardEvent): (() => void) | undefined {
  if (event.key === "Escape") return () => scene.escape();
  const withCommand = event.metaKey || event.ctrlKey;
  if (withCommand && event.key.toLowerCase() === "a") return () => scene.chooseAll();
  return partAction(scene, event);
}

/** What a key does to the chosen parts: held down, it does it once. */
export function partAction(
  scene: Omit<Keyed, "escape" | "chooseAll">,
  { key, metaKey, ctrlKey, shiftKey, repeat }: KeyboardEvent,
): (() => void) | undefined {
  const once = (run: () => void) => (repeat ? () => {} : run);
  if (scene.chosen.length === 0) return undefined;
  if (key === "Backspace" || key === "Delete") return once(() => scene.remove());
  const withCommand = metaKey || ctrlKey;
  if (withCommand && key.toLowerCase() === "d") return once(() => scene.duplicate());
  if (!withCommand && key.toLowerCase() === "r")
    return once(() => scene.turnChosen(shiftKey ? -90 : 90));
  return undefined;
}
