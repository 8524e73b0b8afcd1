import { Meshes } from "./meshes";
import { run } from "./operations";

const meshes = new Meshes();

globalThis.quarnEngine = {
  mesh: (key, bytes) => meshes.take(key, bytes),
  run: (action) => JSON.stringify(run(JSON.parse(action), meshes)),
};
