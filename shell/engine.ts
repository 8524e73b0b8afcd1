import { appendFile, mkdir, readFile } from "node:fs/promises";
import type { Bytes } from "../bridge/records";
import { resource, userFile } from "./installation";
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
export async function timing(what: unknown, ms: unknown): Promise<void> {
  const at = new Date(clock.now()).toISOString();
  try {
    await mkdir(userFile("logs"), { recursive: true });
    const line = `${at}\t${String(what).slice(0, 80)}\t${Number(ms).toFixed(1)}\n`;
    await appendFile(userFile("logs", "editor.log"), line);
  } catch {
    // A log is worth no trouble.
  }
}
