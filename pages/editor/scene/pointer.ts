import type { Viewer } from "../../view3d/viewer";

/** From so far on a press is a drag and no longer a click, in px. */
const DRAG_PX = 3;

/** What a press has begun. */
export interface Press {
  /** It has the pointer for itself; otherwise the camera may move with it. */
  takes: boolean;
  /** Told of moves once it is a drag. */
  move?(event: PointerEvent): void;
  end(event: PointerEvent, clicked: boolean): void;
  /** Ends without having done anything. */
  cancel?(): void;
  /** A part in the person's hand, which nobody else moves. */
  holds?(part: string): boolean;
}

interface PointerUses {
  press: (event: PointerEvent) => Press | undefined;
  /** At most once a picture, while no button is down. */
  hover: (event: PointerEvent) => void;
  leave: () => void;
}

/** The pointer on the scene: one press at a time, and what lies under it between them. */
export class ScenePointer {
  readonly #view: Viewer;
  readonly #uses: PointerUses;
  readonly #listening = new AbortController();
  #held: { press: Press; pointer: number; x: number; y: number; dragged: boolean } | undefined;
  /** Where it was last; nothing once it has left. */
  #last: PointerEvent | undefined;
  #hovering = 0;

  constructor(view: Viewer, uses: PointerUses) {
    this.#view = view;
    this.#uses = uses;
    const { signal } = this.#listening;
    const on = (type: string, run: (event: PointerEvent) => void, capture = false) =>
      view.canvas.addEventListener(type, run as EventListener, { signal, capture });
    // Before the camera's controls, which are off while the press is the scene's.
    on("pointerdown", (event) => this.#down(event), true);
    on("pointermove", (event) => this.#move(event));
    on("pointerup", (event) => this.#up(event));
    on("pointercancel", (event) => this.#lost(event));
    on("lostpointercapture", (event) => this.#held?.press.takes && this.#lost(event));
    on("pointerleave", () => this.#leave());
  }

  holds(part: string): boolean {
    return this.#held?.press.holds?.(part) ?? false;
  }

  /** Ends what is held as if it had never been pressed; tells whether anything was. */
  cancel(): boolean {
    const held = this.#held;
    if (!held?.press.takes) return false;
    this.#letGo();
    held.press.cancel?.();
    this.again();
    return true;
  }

  /** What lies under the pointer may have changed. */
  again(): void {
    if (!this.#last || this.#held) return;
    this.#hovering ||= requestAnimationFrame(() => {
      this.#hovering = 0;
      if (this.#last && !this.#held) this.#uses.hover(this.#last);
    });
  }

  dispose(): void {
    cancelAnimationFrame(this.#hovering);
    this.#letGo();
    this.#listening.abort();
  }

  #down(event: PointerEvent): void {
    // It was let go beside the view.
    this.#lost(event);
    if (this.#held) {
      // A second finger: the two move the camera.
      this.#held.dragged = true;
      return;
    }
    if (event.button !== 0) return;
    this.#view.canvas.focus({ preventScroll: true });
    const press = this.#uses.press(event);
    if (!press) return;
    const { pointerId: pointer, clientX: x, clientY: y } = event;
    this.#held = { press, pointer, x, y, dragged: false };
    if (!press.takes) return;
    this.#view.controls.enabled = false;
    this.#view.canvas.setPointerCapture(pointer);
  }

  #move(event: PointerEvent): void {
    this.#last = event;
    if (event.buttons === 0) this.#lost(event);
    const held = this.#held;
    if (!held) {
      if (event.buttons === 0) this.again();
      return;
    }
    if (held.pointer !== event.pointerId) return;
    const away = Math.hypot(event.clientX - held.x, event.clientY - held.y);
    if (away >= DRAG_PX) held.dragged = true;
    if (held.dragged) held.press.move?.(event);
  }

  #up(event: PointerEvent): void {
    const held = this.#held;
    if (held?.pointer === event.pointerId) {
      this.#letGo();
      held.press.end(event, !held.dragged);
    }
    this.again();
  }

  #lost(event: PointerEvent): void {
    const held = this.#held;
    if (held?.pointer !== event.pointerId) return;
    this.#letGo();
    held.press.cancel?.();
  }

  #letGo(): void {
    const held = this.#held;
    this.#held = undefined;
    if (!held?.press.takes) return;
    const { canvas, controls } = this.#view;
    controls.enabled = true;
    if (canvas.hasPointerCapture(held.pointer)) canvas.releasePointerCapture(held.pointer);
  }

  #leave(): void {
    this.#last = undefined;
    this.#uses.leave();
  }
}
