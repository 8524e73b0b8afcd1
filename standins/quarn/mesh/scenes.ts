import { type BufferGeometry, Matrix4, type Mesh, MeshBasicMaterial, type Object3D } from "three";
import { upright } from "./shapes";
import { joined, type Soup, transformed } from "./soup";

/** Lengths in a glTF file are in metres, those in an FBX file by its own word in centimetres. */
const METRE = 1000;
const CENTIMETRE = 10;

/** All meshes of a scene as they stand in it, whose y is up. */
function shapesIn(scene: Object3D, scale: number): Soup {
  const soups: Soup[] = [];
  scene.updateMatrixWorld(true);
  scene.traverse((object) => {
    const { isMesh, geometry, matrixWorld } = object as Mesh;
    if (!isMesh) return;
    const plain: BufferGeometry = geometry.index ? geometry.toNonIndexed() : geometry;
    const rows = new Matrix4().makeScale(scale, scale, scale).multiply(matrixWorld).transpose();
    const corners = new Float32Array(plain.getAttribute("position").array);
    soups.push(transformed(corners, rows.elements.slice(0, 12)));
  });
  return upright(joined(soups));
}

const bufferOf = (bytes: Uint8Array): ArrayBuffer => new Uint8Array(bytes).buffer;

export async function readGltf(bytes: Uint8Array): Promise<Soup> {
  const { GLTFLoader } = await import("three/examples/jsm/loaders/GLTFLoader.js");
  // It tells of its progress as in a browser.
  globalThis.ProgressEvent ??= Event as never;
  // Pictures on the parts could not be read here, and nobody asks for them.
  const material = new MeshBasicMaterial();
  const plain = { name: "plain", loadMaterial: async () => material };
  const loader = new GLTFLoader().register(() => plain);
  const { scene } = await loader.parseAsync(bufferOf(bytes), "");
  return shapesIn(scene, METRE);
}

export async function readFbx(bytes: Uint8Array): Promise<Soup> {
  const { FBXLoader } = await import("three/examples/jsm/loaders/FBXLoader.js");
  const scene = new FBXLoader().parse(bufferOf(bytes), "");
  return shapesIn(scene, CENTIMETRE * (Number(scene.userData.unitScaleFactor) || 1));
}
