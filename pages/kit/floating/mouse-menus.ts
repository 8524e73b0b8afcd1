import { on } from "svelte/events";

/**
 * Menus in there that are opened by mouse leave the keys to the page: the next letter would choose another
 * option, unseen. Tab goes on from there all the same.
 */
export const mouseMenus = (around: HTMLElement) =>
  on(around, "mousedown", (event) => {
    const { target: menu, button } = event;
    if (button !== 0 || !(menu instanceof HTMLSelectElement)) return;
    event.preventDefault();
    menu.focus({ preventScroll: true });
    menu.blur();
    menu.showPicker();
  });
