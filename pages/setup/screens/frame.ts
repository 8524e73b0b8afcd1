/** A printer's screen, in the units in which it is drawn. */
export interface Canvas {
  width: number;
  height: number;
  /** It is worked with a keypad beside it. */
  keys?: boolean;
}

export const A: Canvas = { width: 320, height: 240 };
export const P1: Canvas = { width: 240, height: 96, keys: true };
export const X: Canvas = { width: 400, height: 225 };

export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** What a person is to touch or read on a screen. */
export interface Mark extends Box {
  /** It is a switch or has round ends. */
  round?: boolean;
}

export type KeyName = "ok" | "up" | "down" | "left" | "right" | "pause" | "back";

/** How far a ring stands around what it marks. */
export const RING = 3;

/** How wide the device's edge is around its screen. */
export const bezel = ({ width, height }: Canvas) =>
  Math.max(10, Math.round(0.06 * Math.min(width, height)));

export interface Keypad {
  /** Of the pad with the arrows; OK is in its middle. */
  x: number;
  y: number;
  radius: number;
  /** Where each key is, and how large. */
  keys: Record<KeyName, { x: number; y: number; radius: number }>;
}

export function keypad(canvas: Canvas): Keypad {
  const margin = bezel(canvas);
  const radius = 0.44 * canvas.height;
  const small = 0.12 * canvas.height;
  const x = 2 * margin + canvas.width + radius;
  const y = margin + canvas.height / 2;
  const arrow = (right: number, down: number) => ({
    x: x + right * 0.7 * radius,
    y: y + down * 0.7 * radius,
    radius: 0.22 * radius,
  });
  const aside = x + radius + margin + small;
  return {
    x,
    y,
    radius,
    keys: {
      ok: { x, y, radius: 0.36 * radius },
      up: arrow(0, -1),
      right: arrow(1, 0),
      down: arrow(0, 1),
      left: arrow(-1, 0),
      pause: { x: aside, y: y - 0.62 * radius, radius: small },
      back: { x: aside, y: y + 0.62 * radius, radius: small },
    },
  };
}

/** The whole device: its screen, the edge around it and the keypad. */
export function deviceSize(canvas: Canvas): { width: number; height: number } {
  const margin = bezel(canvas);
  const { x, radius } = keypad(canvas).keys.back;
  return {
    width: canvas.keys ? x + radius + 2 * margin : canvas.width + 2 * margin,
    height: canvas.height + 2 * margin,
  };
}

export const ringAround = ({ x, y, width, height, round }: Mark) => ({
  x: x - RING,
  y: y - RING,
  width: width + 2 * RING,
  height: height + 2 * RING,
  rx: round ? height / 2 + RING : 6,
});

/** The number on a ring's corner, kept whole where the ring reaches over the screen's edge. */
export function badgeOn(mark: Mark, { width }: Canvas) {
  const radius = Math.max(8, 0.028 * width);
  const { x, y } = ringAround(mark);
  return { x: Math.max(x, radius), y: Math.max(y, radius), radius };
}
