const STEPS: Record<string, number> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

/**
 * Lets the arrow keys go round the buttons of a group. They move the focus alone: a choice may start
 * something, so it takes a press.
 */
export function goRound(event: KeyboardEvent & { currentTarget: HTMLElement }): void {
  const step = STEPS[event.key];
  if (!step) return;
  const buttons = [...event.currentTarget.querySelectorAll<HTMLButtonElement>("button:enabled")];
  const at = buttons.indexOf(event.target as HTMLButtonElement);
  if (at < 0) return;
  event.preventDefault();
  event.stopPropagation();
  buttons.at((at + step) % buttons.length)?.focus();
}

/** The button of a group at which the Tab key stops: the one that is on, else the first. */
export function groupStop(index: number, on: number): 0 | -1 {
  return index === Math.max(0, on) ? 0 : -1;
}
