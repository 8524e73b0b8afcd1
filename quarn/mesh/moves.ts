import { Matrix4, Quaternion, Vector3 } from "three";
import { type Matrix, type Soup, type Turn, transformed } from "./soup";

export const UNMOVED: Matrix = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0];

/** How a copy of an object stands, told apart from what makes it another shape. */
type Move = {
  /** Changes the shape itself; copies for which it is the same are alike. */
  scale: Matrix;
  /** Brings the shape so changed to its place. */
  matrix: Matrix;
  /** None when it is only turned about the vertical. */
  rotation?: Turn;
  yawDegrees: number;
};

/** Slicers write their numbers to about as many digits. */
const GRAIN = 1e5;
const rounded = (value: number) => Math.round(value * GRAIN) / GRAIN;

const matrixOf = (rows: Matrix) => new Matrix4().fromArray([...rows, 0, 0, 0, 1]).transpose();

const rowsOf = (matrix: Matrix4): Matrix => matrix.clone().transpose().elements.slice(0, 12);

const isSame = (a: Matrix4, b: Matrix4) =>
  a.elements.every((value, i) => Math.abs(value - (b.elements[i] as number)) < 10 / GRAIN);

/** The shape put through a matrix that may mirror it, its triangles still looking outwards. */
export function standing(soup: Soup, rows: Matrix): Soup {
  if (rows === UNMOVED) return soup;
  const out = transformed(soup, rows);
  if (matrixOf(rows).determinant() >= 0) return out;
  for (let at = 0; at < out.length; at += 9) {
    const second = out.slice(at + 3, at + 6);
    out.copyWithin(at + 3, at + 6, at + 9);
    out.set(second, at + 6);
  }
  return out;
}

export function moveOf(rows: Matrix): Move {
  const whole = matrixOf(rows);
  const [place, turn, size] = [new Vector3(), new Quaternion(), new Vector3()];
  whole.decompose(place, turn, size);
  const scale = new Matrix4().makeScale(rounded(size.x), rounded(size.y), rounded(size.z));
  const move = new Matrix4().compose(place, turn, new Vector3(1, 1, 1));
  // What slants the shape as well is no turn, and changes all of it.
  if (!isSame(move.clone().multiply(scale), whole))
    return {
      scale: rows.map((value, i) => (i % 4 === 3 ? 0 : value)),
      matrix: UNMOVED.map((value, i) => (i % 4 === 3 ? (rows[i] as number) : value)),
      yawDegrees: 0,
    };
  const isUpright = Math.hypot(turn.x, turn.y) < 1 / GRAIN;
  const { x, y, z, w } = turn;
  return {
    scale: isSame(scale, new Matrix4()) ? UNMOVED : rowsOf(scale),
    matrix: rowsOf(move),
    ...(isUpright
      ? { yawDegrees: rounded((Math.atan2(z, w) * 360) / Math.PI) }
      : { rotation: { x, y, z, w }, yawDegrees: 0 }),
  };
}
