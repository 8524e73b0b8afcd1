import type { Viewer } from "../../view3d/viewer";
import type { SceneHint } from "./records";

/** Beyond this share of the view's width, words stand to the left of the pointer. */
const RIGHT = 0.6;

export function hintAt(
  { host }: Viewer,
  { clientX, clientY }: Pick<MouseEvent, "clientX" | "clientY">,
  text: string,
): SceneHint {
  const { left, top, width } = host.getBoundingClientRect();
  const x = clientX - left;
  return { text, x, y: clientY - top, left: x > RIGHT * width };
}
