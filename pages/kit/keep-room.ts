/**
 * Keeps the room of what goes from the end of a scrolled list, until the person scrolls away from it: what
 * is above would move under the pointer, as a switch does that hides the rows below it.
 */
export function keepRoom(list: HTMLElement): (() => void) | undefined {
  const box = list.parentElement;
  if (!box) return undefined;
  const keep = () => {
    list.style.minHeight = `${box.scrollTop > 0 ? box.scrollTop + box.clientHeight : 0}px`;
  };
  box.addEventListener("scroll", keep, { passive: true });
  return () => {
    box.removeEventListener("scroll", keep);
    list.style.minHeight = "";
  };
}
