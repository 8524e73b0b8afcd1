/** A wheel event that counts in whole numbers from here on is a mouse wheel's. */
const NOTCH = 40;
/** Within this time in ms after a swipe's event, the next one belongs to the swipe. */
const STREAM = 60;

type Scroll = "wheel" | "swipe" | "pinch";
type Wheel = WheelEvent & { wheelDeltaY?: number };

/** Tells a mouse wheel's notches from a trackpad's swipes and pinches. */
export class Scrolls {
  readonly #fingers: boolean;
  #last = Number.NEGATIVE_INFINITY;
  #was: Scroll = "wheel";

  /** Without `fingers`, all but pinches are the wheel's. */
  constructor(fingers: boolean) {
    this.#fingers = fingers;
  }

  /** `control` is whether the Control key is down: a pinch comes flagged with it while it is up. */
  kind(event: Wheel, control: boolean): Scroll {
    if (event.ctrlKey && !control) return "pinch";
    if (!this.#fingers) return "wheel";
    const goesOn = this.#was === "swipe" && event.timeStamp - this.#last < STREAM;
    this.#last = event.timeStamp;
    this.#was = !goesOn && isNotch(event) ? "wheel" : "swipe";
    return this.#was;
  }
}

function isNotch({ deltaMode, deltaX, deltaY, wheelDeltaY }: Wheel): boolean {
  if (deltaMode !== WheelEvent.DOM_DELTA_PIXEL) return true;
  if (deltaX !== 0) return false;
  if (wheelDeltaY) return wheelDeltaY % 120 === 0;
  return Number.isInteger(deltaY) && Math.abs(deltaY) >= NOTCH;
}
