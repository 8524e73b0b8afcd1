import type { PerspectiveCamera } from "three";
import type { Orbit } from "./orbit";
import { sphereOf } from "./sphere";

const STEP = Math.PI / 12;
const QUARTER = Math.PI / 2;
/** In quarters: so near to one an angle counts as on it. */
const ON = 1e-6;

type Turns = Pick<Orbit, "target" | "goal" | "turnTo">;

/** Turns the view by the arrow keys, with Shift to its next side; gives back what ends that. */
export function attachViewKeys(
  element: HTMLElement,
  camera: PerspectiveCamera,
  orbit: Turns,
): () => void {
  const press = () => element.focus({ preventScroll: true });
  const key = (event: KeyboardEvent) => {
    // A side for each press, however quick; a key held down goes on from where the view has come to.
    const fromGoal = event.shiftKey && !event.repeat;
    const { phi, theta } = fromGoal ? orbit.goal : sphereOf(camera, orbit.target);
    const way = event.key === "ArrowLeft" || event.key === "ArrowUp" ? -1 : 1;
    const aside = event.key === "ArrowLeft" || event.key === "ArrowRight";
    if (!aside && event.key !== "ArrowUp" && event.key !== "ArrowDown") return;
    event.preventDefault();
    if (aside)
      orbit.turnTo(
        event.shiftKey
          ? { phi: square(phi), theta: stepFrom(theta, way) }
          : { phi, theta: theta + way * STEP },
      );
    else
      orbit.turnTo(
        event.shiftKey
          ? { phi: stepFrom(phi, way), theta: square(theta) }
          : { phi: phi + way * STEP, theta },
      );
  };
  element.tabIndex = 0;
  element.style.outline = "none";
  element.addEventListener("pointerdown", press);
  element.addEventListener("keydown", key);
  return () => {
    element.removeEventListener("pointerdown", press);
    element.removeEventListener("keydown", key);
  };
}

/** The next quarter turn beyond an angle. */
function stepFrom(angle: number, way: number): number {
  const quarters = angle / QUARTER;
  return (way > 0 ? Math.floor(quarters + ON) + 1 : Math.ceil(quarters - ON) - 1) * QUARTER;
}

/** The nearest quarter turn. */
function square(angle: number): number {
  return Math.floor(angle / QUARTER + 0.5) * QUARTER;
}
