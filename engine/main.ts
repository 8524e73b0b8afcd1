/*
 * Sets a global that stores meshes by key and runs JSON actions on them.
 */
import { Meshes } from "./meshes";
import { run } from "./operations";

const meshes = new Meshes();

globalThis.quarnEngine = {
  mesh: (key, bytes) => {
    meshes.take(key, bytes);
    return "";
  },
  run: (action) => JSON.stringify(run(JSON.parse(action), meshes)),
};
