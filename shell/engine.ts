import { readFile } from "node:fs/promises";
import type { Bytes } from "../bridge/records";
import { resource } from "./installation";
import { log } from "./logs";
import { clock } from "./surroundings";

let module: Promise<Bytes> | undefined;

/** The layout engine. Each caller gets bytes of its own, which it may give away. */
export async function engine(): Promise<Bytes> {
  module ??= readFile(resource("engine", "engine.wasm"));
  try {
    return new Uint8Array(await module);
  } catch (failure) {
    module = undefined;
    throw failure;
  }
}

/** Notes in a log how long something in the bed editor took. */
export function timing(what: unknown, ms: unknown) {
  const at = new Date(clock.now()).toISOString();
  log("editor.log", `${at}\t${String(what).slice(0, 80)}\t${Number(ms).toFixed(1)}\n`);
}
