// The end of a worker's script; the layout engine's own program stands before it.
{
  URL.revokeObjectURL(location.href);

  /** @type {(wasm: Uint8Array<ArrayBuffer>) => void} */
  let start;
  /** @type {Promise<import("../../../engine/records").Engine>} */
  const engine = new Promise((resolve) => {
    start = (wasm) => resolve(begin(wasm));
  });
  engine.catch(() => {});

  /** @param {Uint8Array<ArrayBuffer>} wasm */
  const begin = async (wasm) => {
    await WebAssembly.instantiate(wasm);
    if (!globalThis.quarnEngine) throw new Error("The layout engine does not start.");
    return globalThis.quarnEngine;
  };

  addEventListener("message", async ({ data }) => {
    if (data.wasm) return start(data.wasm);
    const { id, meshes, action } = data;
    try {
      const { mesh, run } = await engine;
      for (const { key, bytes, name } of meshes) {
        const why = mesh(key, bytes, name);
        if (why) throw new Error(`a part's mesh does not read: ${why}`);
      }
      postMessage({ id, answer: run(action) });
    } catch (failure) {
      const error = failure instanceof Error ? failure.message : String(failure);
      postMessage({ id, answer: JSON.stringify({ error }) });
    }
  });
}
