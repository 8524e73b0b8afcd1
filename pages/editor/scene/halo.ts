import { BackSide, Mesh, MeshBasicMaterial } from "three";

/** How wide it is, as a share of half the view's height. */
const WIDE = 0.006;

/** The far faces of a part, pushed outwards on the screen: they look out from behind it all around. */
const material = new MeshBasicMaterial({ color: "#0A84FF", side: BackSide });
material.onBeforeCompile = (shader) => {
  shader.vertexShader = shader.vertexShader.replace(
    "#include <project_vertex>",
    `#include <project_vertex>
    vec2 outwards = (modelViewMatrix * vec4(normal, 0.0)).xy;
    outwards /= max(length(outwards), 0.0001);
    outwards.x *= projectionMatrix[0][0] / projectionMatrix[1][1];
    gl_Position.xy += ${WIDE} * gl_Position.w * outwards;`,
  );
};

/** A line around a part as it is seen. A smooth part has no edges of its own that could be coloured. */
export function haloOf({ geometry }: Mesh): Mesh {
  const halo = new Mesh(geometry, material);
  halo.raycast = () => {};
  return halo;
}
