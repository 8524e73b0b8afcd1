import { type PerspectiveCamera, Quaternion, Vector3 } from "three";
import { tip } from "../../kit/floating/tip";
import type { Orbit } from "./orbit";
import "./view-cube.css";

const SIZE = 48;
/** From the view's top and right edges to the cube's middle. */
const INSET = 44;

interface Side {
  name: string;
  out: Vector3;
  /** Along the face, as it is seen from outside. */
  right: Vector3;
  down: Vector3;
}

const side = (name: string, out: number[], right: number[], down: number[]): Side => ({
  name,
  out: new Vector3(...out),
  right: new Vector3(...right),
  down: new Vector3(...down),
});

const FACES: Side[] = [
  side("Top", [0, 0, 1], [1, 0, 0], [0, -1, 0]),
  side("Front", [0, -1, 0], [1, 0, 0], [0, 0, -1]),
  side("Right", [1, 0, 0], [0, 1, 0], [0, 0, -1]),
  side("Back", [0, 1, 0], [-1, 0, 0], [0, 0, -1]),
  side("Left", [-1, 0, 0], [0, -1, 0], [0, 0, -1]),
  side("Bottom", [0, 0, -1], [1, 0, 0], [0, 1, 0]),
];

/** A cube that turns with the view; its sides, edges and corners turn the view to look from there. */
export class ViewCube {
  readonly el = document.createElement("div");
  readonly #camera: PerspectiveCamera;
  readonly #faces: { el: HTMLElement; side: Side }[];
  readonly #undo: (() => void)[] = [];

  constructor(host: HTMLElement, camera: PerspectiveCamera, orbit: Pick<Orbit, "turnTo">) {
    this.#camera = camera;
    this.el.className = "view-cube";
    this.el.role = "group";
    this.el.ariaLabel = "View cube";
    this.el.dataset.repeats = "";
    this.el.style.top = `${INSET - SIZE / 2}px`;
    this.el.style.right = `${INSET - SIZE / 2}px`;
    this.#faces = FACES.map((one) => {
      const el = document.createElement("div");
      for (const row of [-1, 0, 1])
        for (const column of [-1, 0, 1]) el.append(this.#button(one, column, row, orbit));
      return { el, side: one };
    });
    this.el.append(...this.#faces.map(({ el }) => el));
    host.append(this.el);
  }

  #button(
    { name, out, right, down }: Side,
    column: number,
    row: number,
    orbit: Pick<Orbit, "turnTo">,
  ): HTMLElement {
    const from = out.clone().addScaledVector(right, column).addScaledVector(down, row);
    const button = document.createElement("button");
    button.type = "button";
    // The arrow keys do the same: 54 stops on the way through the page would help nobody.
    button.tabIndex = -1;
    if (column === 0 && row === 0) button.textContent = name;
    button.addEventListener("click", () => orbit.turnTo(angleOf(from)));
    const undo = tip(`Look from ${wordsOf(from)}`)(button);
    if (undo) this.#undo.push(undo);
    return button;
  }

  /** Turns it as the camera looks now. */
  turn(): void {
    const seen = new Quaternion().copy(this.#camera.quaternion).invert();
    // The page's y grows downwards.
    const shown = (way: Vector3) => {
      const { x, y, z } = way.clone().applyQuaternion(seen);
      return [x, -y, z];
    };
    for (const { el, side } of this.#faces) {
      const [right, down, out] = [side.right, side.down, side.out].map(shown);
      const moved = out?.map((value) => (value * SIZE) / 2);
      el.style.transform = `matrix3d(${[right, down, out, moved]
        .map((column, i) => [...(column ?? []).map((value) => value.toFixed(5)), i === 3 ? 1 : 0])
        .join()})`;
    }
  }

  dispose(): void {
    for (const undo of this.#undo) undo();
    this.el.remove();
  }
}

/** The sides a direction points to: "the front, right and top". */
export function wordsOf({ x, y, z }: Vector3): string {
  const sides = [
    y < 0 ? "front" : y > 0 && "back",
    x > 0 ? "right" : x < 0 && "left",
    z > 0 ? "top" : z < 0 && "bottom",
  ].filter(Boolean);
  const last = sides.pop();
  return sides.length > 0 ? `the ${sides.join(", ")} and ${last}` : `the ${last}`;
}

/** Where to look from; straight above and below, the front stays at the bottom of the picture. */
export function angleOf(from: Vector3): { phi: number; theta: number } {
  const flat = Math.hypot(from.x, from.y) / from.length() < 1e-6;
  return {
    phi: Math.acos(Math.min(1, Math.max(-1, from.z / from.length()))),
    theta: flat ? -Math.PI / 2 : Math.atan2(from.y, from.x),
  };
}
