const STEPS: Record<string, number> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

/**
 * Lets the arrow keys go round the buttons of a group, by default the radio buttons. They move the
 * focus alone: a choice may start something, so it takes a press.
 */
export function goRound(
  event: KeyboardEvent & { currentTarget: HTMLElement },
  buttons = '[role="radio"]',
): void {
  const step = STEPS[event.key];
  if (!step) return;
  const all = [...event.currentTarget.querySelectorAll<HTMLElement>(buttons)];
  const at = all.indexOf(event.target as HTMLElement);
  if (at < 0) return;
  event.preventDefault();
  all.at((at + step) % all.length)?.focus();
}

/** The button of a radio group at which the Tab key stops: the one that is on, else the first. */
export function radioStop(index: number, chosen: number): 0 | -1 {
  return index === Math.max(0, chosen) ? 0 : -1;
}
