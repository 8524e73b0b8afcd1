import type { Point } from "./floating/placement";

/** Where the pointer was moved to last, in the window and on the screen; nowhere at first. */
const place = { x: 0, y: 0, screenX: Number.NaN, screenY: Number.NaN };
const followers: ((event: PointerEvent) => void)[] = [];
let press = Promise.resolve();
let endPress = () => {};

export const pointerAt = (): Point => ({ x: place.x, y: place.y });

/** What an event tells of came under the pointer while that lay still. */
export function isResting({ screenX, screenY }: PointerEvent): boolean {
  return Number.isNaN(place.screenX) || (screenX === place.screenX && screenY === place.screenY);
}

/** Calls back when the person moves the pointer: a window that comes up tells of a move too. */
export function onMove(follow: (event: PointerEvent) => void): void {
  followers.push(follow);
}

/**
 * Settles when nothing is pressed or dragged any more, and the click has come. What moves before that
 * drops out of the hand, or is missed.
 */
export const afterPress = (): Promise<void> => press;

if (typeof window !== "undefined") {
  const early = { capture: true, passive: true };
  const move = (event: PointerEvent) => {
    const hasMoved = !isResting(event);
    const { clientX: x, clientY: y, screenX, screenY } = event;
    Object.assign(place, { x, y, screenX, screenY });
    if (hasMoved) for (const follow of followers) follow(event);
  };
  const down = () => {
    endPress();
    press = new Promise((done) => {
      endPress = done;
    });
  };
  const up = () => setTimeout(endPress);
  // The mouse's press is cancelled as it becomes a drag, and a finger's as it scrolls.
  const cancel = ({ pointerType }: PointerEvent) => pointerType === "mouse" || up();
  addEventListener("pointermove", move, early);
  // It may rest on the page as that is loaded.
  addEventListener("pointerover", move, { ...early, once: true });
  addEventListener("pointerdown", down, early);
  for (const type of ["pointerup", "dragend"]) addEventListener(type, up, early);
  addEventListener("pointercancel", cancel, early);
}
