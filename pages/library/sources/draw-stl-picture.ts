/*
 * Renders one STL file off screen into a small PNG and gives it as a data address. The bytes
 * become a geometry, whose bounding sphere sets the camera's distance and clipping range. The
 * context draws the scene into an image bitmap, which a 2D canvas then encodes.
 */
import {
  DirectionalLight,
  HemisphereLight,
  Mesh,
  MeshStandardMaterial,
  PerspectiveCamera,
  Scene,
  Sphere,
  Vector3,
} from "three";
import { geometryIn } from "../../../geometry/part-mesh";
import { UP } from "../../../geometry/turns";
import { openContext } from "../../view3d/context";
import { VIEW } from "../../view3d/framing";

/** The picture's side, in pixels. */
const SIDE = 96;
const FIELD_DEGREES = 30;

/**
 * Draws an STL file from above, in front and to the left; gives the picture's address, empty for a
 * file without a shape.
 */
export async function drawThumb(stl: Uint8Array): Promise<string> {
  const geometry = geometryIn(stl);
  if (!geometry.getAttribute("position").count) return "";
  const material = new MeshStandardMaterial({ color: "#a9b3be", roughness: 0.6 });
  const scene = new Scene();
  const context = openContext();
  let leave = () => {};
  try {
    geometry.computeBoundingBox();
    const { center, radius } =
      geometry.boundingBox?.getBoundingSphere(new Sphere()) ?? new Sphere();
    // A shape whose points all coincide has radius 0. With 1 in its place the near and far planes
    // still differ, and the camera does not end up in the center.
    const size = radius || 1;
    const camera = new PerspectiveCamera(FIELD_DEGREES, 1, size / 100, size * 100);
    // Dividing by 360 gives half the field in radians: 15 degrees, whose tangent is about 0.268,
    // so the factor is about 3.73 radii.
    const away = size / Math.tan((FIELD_DEGREES * Math.PI) / 360);
    camera.up.copy(UP);
    camera.position.copy(center).addScaledVector(VIEW, away);
    camera.lookAt(center);
    const sun = new DirectionalLight("#ffffff", 1.8);
    sun.position.copy(center).add(new Vector3(-1, -0.8, 1.4));
    sun.target.position.copy(center);
    // The target is added too, since three.js updates its world position only as part of the
    // scene.
    scene.add(new HemisphereLight("#ffffff", "#8890a0", 1.3), sun, sun.target);
    scene.add(new Mesh(geometry, material));

    // The promise's reject is handed over as `lost`, so the wait can also end in failure.
    const image = await new Promise<ImageBitmap>((take, lost) => {
      leave = context.use(scene, { lost });
      context.draw(scene, { width: SIDE, height: SIDE, scene, camera, take });
    });
    const canvas = document.createElement("canvas");
    canvas.width = SIDE;
    canvas.height = SIDE;
    canvas.getContext("2d")?.drawImage(image, 0, 0);
    image.close();
    return canvas.toDataURL("image/png");
  } finally {
    geometry.dispose();
    material.dispose();
    leave();
  }
}
