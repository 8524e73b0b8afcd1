import {
  type BufferGeometry,
  LoadingManager,
  Matrix4,
  type Mesh,
  MeshBasicMaterial,
  type Object3D,
  Texture,
} from "three";
import { ownOnly } from "./gltf-files";
import { standing } from "./moves";
import { upright } from "./shapes";
import { joined, type Soup } from "./soup";
import { checkTriangles, Unreadable } from "./unreadable";

/** Lengths in a glTF file are in metres, those in an FBX file by its own word in centimetres. */
const METRE = 1000;
const CENTIMETRE = 10;

/** All meshes of a scene as they stand in it, whose y is up. */
function shapesIn(scene: Object3D, scale: number): Soup {
  const soups: Soup[] = [];
  let triangles = 0;
  scene.updateMatrixWorld(true);
  scene.traverse((object) => {
    const { isMesh, geometry, matrixWorld } = object as Mesh;
    if (!isMesh) return;
    triangles += (geometry.index ?? geometry.getAttribute("position")).count / 3;
    checkTriangles(triangles);
    const plain: BufferGeometry = geometry.index ? geometry.toNonIndexed() : geometry;
    const rows = new Matrix4().makeScale(scale, scale, scale).multiply(matrixWorld).transpose();
    const positions = plain.getAttribute("position");
    // Some files keep more than positions in one list, and some keep them in smaller numbers.
    const corners = Float32Array.from({ length: 3 * positions.count }, (_, i) =>
      positions.getComponent(Math.floor(i / 3), i % 3),
    );
    soups.push(standing(corners, rows.elements.slice(0, 12)));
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
  const files = new LoadingManager().setURLModifier(ownOnly);
  const loader = new GLTFLoader(files).register(({ json: { extensionsRequired = [] } }) => {
    if (extensionsRequired.some((name: string) => name.endsWith("_compression")))
      throw new Unreadable("its shape is compressed. Save it without compression");
    return plain;
  });
  const { scene } = await loader.parseAsync(bufferOf(bytes), "");
  return shapesIn(scene, METRE);
}

export async function readFbx(bytes: Uint8Array): Promise<Soup> {
  const { FBXLoader } = await import("three/examples/jsm/loaders/FBXLoader.js");
  // It sizes cameras after a browser's window.
  globalThis.window ??= { innerWidth: 1, innerHeight: 1 } as never;
  const noPicture = { setPath() {}, load: () => new Texture() };
  const files = new LoadingManager().addHandler(/./, noPicture as never);
  const scene = new FBXLoader(files).parse(bufferOf(bytes), "");
  return shapesIn(scene, CENTIMETRE * (Number(scene.userData.unitScaleFactor) || 1));
}
