/**
 * A control that is disabled while its work goes on loses the keyboard's focus to the page. This
 * gives it back once it can be used again, or to what is around it when it goes instead, unless the
 * person has gone elsewhere meanwhile.
 */
export function keepFocus(control: () => HTMLElement | undefined, disabled: () => boolean): void {
  let lost = false;
  let around: HTMLElement | null | undefined;
  const giveTo = (heir: HTMLElement | null | undefined) => {
    if (lost && document.activeElement === document.body) heir?.focus({ preventScroll: true });
    lost = false;
  };
  $effect.pre(() => {
    const element = control();
    if (!disabled() || !element || document.activeElement !== element) return;
    lost = true;
    around = element.parentElement?.closest<HTMLElement>("[tabindex]");
  });
  $effect(() => {
    if (!disabled()) giveTo(control());
  });
  $effect(() => () => giveTo(around));
}
