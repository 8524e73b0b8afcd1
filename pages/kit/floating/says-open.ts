import type { Attachment } from "svelte/attachments";

/** Tells a screen reader that the button in this element opens something, and whether it is open. */
export function saysOpen(what: "menu" | "dialog", open: boolean): Attachment {
  return (element) => {
    const button = element.querySelector("button");
    button?.setAttribute("aria-haspopup", what);
    button?.setAttribute("aria-expanded", String(open));
    // That it is lit says no more than that.
    button?.removeAttribute("aria-pressed");
  };
}
