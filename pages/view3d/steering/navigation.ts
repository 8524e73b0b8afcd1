/*
 * Turns pointer and wheel events on a view's element into turns, pans and zooms of an `Orbit`. A
 * mouse or pen press asks the preset which move its button and held keys mean, and the drag state
 * carries that move until release; fingers go to `Touches` instead. Wheel events are first told
 * apart by `Scrolls`, and a turning swipe, having no closing event, ends by a timer. Both kinds of
 * turn report their pivot through `turning`.
 */
import type { Vector3 } from "three";
import { isMac } from "../../data/computer.svelte";
import {
  DEFAULT,
  dragOf,
  presetOf,
  swipeOf,
  type ViewButton,
  type ViewMove,
  type ViewPreset,
} from "../view-presets";
import { HeldKeys } from "./held-keys";
import type { Orbit, PagePoint } from "./orbit";
import { Scrolls } from "./scrolls";
import { Touches } from "./touches";

/**
 * Indexed by `event.button`, so the order matters; 3 and above find nothing here and start no
 * drag.
 */
const BUTTONS: ViewButton[] = ["left", "middle", "right"];
/** A pinch tells of much smaller steps than a wheel. */
const PINCH = 10;
/** A turning swipe has ended after this long without a step, in ms. */
const SWIPE_END = 200;
const LINE_PX = 16;
const PAGE_PX = 100;

interface Drag extends PagePoint {
  pointer: number;
  button: ViewButton;
  move: ViewMove;
  cursor: string;
  pivot?: Vector3 | undefined;
}

const cursorOf = (move: ViewMove) => (move === "zoom" ? "ns-resize" : "grabbing");

/** Moves a view's camera as the person drags, scrolls, pinches and touches. */
export class Navigation {
  /** Off while the page itself handles a press on the view. */
  enabled = true;
  /** Told the point of a turn as it begins, and nothing as it ends. */
  turning: ((pivot: Vector3 | undefined) => void) | undefined;
  preset: ViewPreset = presetOf(DEFAULT);

  readonly #orbit: Orbit;
  readonly #el: HTMLElement;
  readonly #keys: HeldKeys;
  readonly #scrolls = new Scrolls(isMac());
  readonly #touches: Touches;
  readonly #listening = new AbortController();
  #drag: Drag | undefined;
  #swipe: { pivot: Vector3 | undefined; end: ReturnType<typeof setTimeout> } | undefined;

  constructor(orbit: Orbit) {
    this.#orbit = orbit;
    const { el } = orbit;
    this.#el = el;
    const { signal } = this.#listening;
    el.style.touchAction = "none";
    this.#keys = new HeldKeys(el.ownerDocument, signal);
    this.#touches = new Touches(orbit);
    el.addEventListener("pointerdown", (event) => this.#press(event), { signal });
    el.addEventListener("pointermove", (event) => this.#move(event), { signal });
    el.addEventListener("pointerup", (event) => this.#release(event), { signal });
    el.addEventListener("pointercancel", (event) => this.#release(event), { signal });
    // `#wheel` calls `preventDefault`, which a passive listener would ignore.
    el.addEventListener("wheel", (event) => this.#wheel(event), { signal, passive: false });
    el.addEventListener("contextmenu", (event) => event.preventDefault(), { signal });
  }

  setPreset(preset: ViewPreset): void {
    this.preset = preset;
  }

  /** What a press does to the view; nothing means it is the page's. */
  moveFor(event: PointerEvent): ViewMove | undefined {
    const button = BUTTONS[event.button];
    if (event.pointerType === "touch" || !button) return undefined;
    return dragOf(this.preset, button, this.#keys.at(event), isMac());
  }

  /** Whether a press is the view's even over a part: keys are held that say so. */
  claims(event: PointerEvent): boolean {
    return this.#keys.at(event).length > 0 && this.moveFor(event) !== undefined;
  }

  dispose(): void {
    this.#endDrag();
    this.#endSwipe();
    this.#orbit.stopGlide();
    this.#listening.abort();
  }

  #press(event: PointerEvent): void {
    if (!this.enabled) return;
    this.#orbit.stopGlide();
    if (event.pointerType === "touch") {
      this.#touches.press(event);
      return;
    }
    const move = this.moveFor(event);
    const button = BUTTONS[event.button];
    if (!move || !button) return;
    // A drag still held by another pointer ends first, as that puts the old cursor back before it
    // is saved here. Otherwise "grabbing" could be saved and stay on after the release.
    this.#endDrag();
    const { pointerId: pointer, clientX: x, clientY: y } = event;
    this.#drag = { pointer, button, move, x, y, cursor: this.#el.style.cursor };
    if (move === "turn") this.#drag.pivot = this.#pivotAt({ x, y });
    this.#el.setPointerCapture(pointer);
    this.#el.style.cursor = cursorOf(move);
  }

  #move(event: PointerEvent): void {
    this.#touches.move(event);
    const drag = this.#drag;
    if (drag?.pointer !== event.pointerId) return;
    const { clientX: x, clientY: y } = event;
    // Keys are read anew on each step, so pressing or letting go of one can change the move
    // mid-drag. A combination that means nothing leaves the last move going.
    const move = dragOf(this.preset, drag.button, this.#keys.at(event), isMac());
    if (move && move !== drag.move) {
      drag.move = move;
      this.#el.style.cursor = cursorOf(move);
      if (move === "turn") drag.pivot = this.#pivotAt({ x, y });
      else this.turning?.(undefined);
    }
    // Steps count from the previous event, not from the press, so a change of move carries on
    // without a jump.
    const [dx, dy] = [x - drag.x, y - drag.y];
    drag.x = x;
    drag.y = y;
    if (drag.move === "turn") this.#orbit.turn(dx, dy, drag.pivot);
    else if (drag.move === "pan") this.#orbit.pan(dx, dy);
    else this.#orbit.zoom(dy);
  }

  #release(event: PointerEvent): void {
    this.#touches.release(event);
    if (this.#drag?.pointer === event.pointerId) this.#endDrag();
  }

  #endDrag(): void {
    const drag = this.#drag;
    if (!drag) return;
    this.#drag = undefined;
    if (drag.move === "turn") this.turning?.(undefined);
    this.#el.style.cursor = drag.cursor;
    // The browser may have let go of the pointer already, and releasing an unknown one throws.
    if (this.#el.hasPointerCapture(drag.pointer)) this.#el.releasePointerCapture(drag.pointer);
  }

  /** Finds what a turn that begins here is about, and has it marked. */
  #pivotAt({ x, y }: PagePoint): Vector3 | undefined {
    const pivot = (this.preset.pivots && this.#orbit.pointAt?.(x, y)) || this.#orbit.ahead?.();
    // With no point found, the target is marked but undefined returned, so `Orbit.turn` goes
    // around the target within its polar limits. The clone keeps the marked point apart from the
    // live target.
    this.turning?.(pivot ?? this.#orbit.target.clone());
    return pivot;
  }

  #wheel(event: WheelEvent): void {
    if (!this.enabled) return;
    event.preventDefault();
    const kind = this.#scrolls.kind(event, this.#keys.control);
    // Brings lines and pages to px: a `deltaY` of 3 lines becomes 48.
    const unit = [1, LINE_PX, PAGE_PX][event.deltaMode] ?? 1;
    const [dx, dy] = [event.deltaX * unit, event.deltaY * unit];
    const at = { x: event.clientX, y: event.clientY };
    const move = kind === "swipe" ? swipeOf(this.preset, this.#keys.at(event), isMac()) : "zoom";
    if (move === "turn") {
      // Scroll deltas run against a drag, hence the signs: a `deltaY` of 30 turns as a drag of 30
      // px upwards does.
      this.#swipeTurn(-dx, -dy, at);
      return;
    }
    this.#endSwipe();
    if (move === "pan") this.#orbit.pan(-dx, -dy);
    else this.#orbit.zoom(kind === "pinch" ? dy * PINCH : dy, at);
  }

  #swipeTurn(dx: number, dy: number, at: PagePoint): void {
    const pivot = this.#swipe ? this.#swipe.pivot : this.#pivotAt(at);
    clearTimeout(this.#swipe?.end);
    // Each step restarts the wait and keeps the first pivot, so a swipe turns about one point
    // though the scene moves under the pointer.
    this.#swipe = { pivot, end: setTimeout(() => this.#endSwipe(), SWIPE_END) };
    this.#orbit.turn(dx, dy, pivot);
  }

  #endSwipe(): void {
    if (!this.#swipe) return;
    clearTimeout(this.#swipe.end);
    this.#swipe = undefined;
    this.turning?.(undefined);
  }
}
