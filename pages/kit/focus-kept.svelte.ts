/**
 * A control that is disabled while its work goes on loses the keyboard's focus to the page. This
 * gives it back once it can be used again, unless the person has gone elsewhere meanwhile.
 */
export function keepFocus(control: () => HTMLElement | undefined, disabled: () => boolean): void {
  let lost = false;
  $effect.pre(() => {
    if (disabled()) lost ||= control() !== undefined && document.activeElement === control();
  });
  $effect(() => {
    if (disabled() || !lost) return;
    lost = false;
    if (document.activeElement === document.body) control()?.focus({ preventScroll: true });
  });
}
