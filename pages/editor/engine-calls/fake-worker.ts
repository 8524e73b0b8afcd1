/*
 * Runs worker scripts inside the test's own process: a script is read back from its object URL and
 * executed in a separate vm context with a handful of globals. A worker lands in the returned
 * array as the tested code constructs it, so a test can inspect or end it. Messages wait until the
 * script has run, then go to the listener it registered.
 */
import { resolveObjectURL } from "node:buffer";
import { createContext, runInContext } from "node:vm";
import { vi } from "vitest";
import { fileOf } from "../../../engine/program";

/** For tests: workers that really run their scripts, with this text as the engine's program. */
export function useEngine(program: string): FakeWorker[] {
  const workers: FakeWorker[] = [];
  vi.stubGlobal("window", { quarn: { engine: async () => fileOf(program) } });
  vi.stubGlobal(
    "Worker",
    class extends FakeWorker {
      constructor(address: string) {
        super(address);
        workers.push(this);
      }
    },
  );
  return workers;
}

type Listener = (event: { data: unknown }) => void;

class FakeWorker {
  onmessage: Listener = () => {};
  onerror: () => void = () => {};
  ended = false;
  /** The requests that came, without the meshes' bytes. */
  readonly asked: { id: number; meshes: string[]; action: string }[] = [];
  readonly #listening: Promise<Listener>;

  constructor(address: string) {
    this.#listening = this.#run(address);
  }

  async #run(address: string): Promise<Listener> {
    const script = (await resolveObjectURL(address)?.text()) ?? "";
    let listener: Listener = () => {};
    const scope = {
      URL,
      WebAssembly,
      location: { href: address },
      addEventListener: (_: string, listen: Listener) => {
        listener = listen;
      },
      // Once ended, answers are dropped but requests are still recorded, which lets a test play a
      // silent worker.
      postMessage: (data: unknown) => this.ended || this.onmessage({ data }),
    };
    runInContext(script, createContext(scope));
    return listener;
  }

  async postMessage(data: { id: number; meshes?: { key: string }[]; action: string }) {
    // The first message carries the wasm and no meshes, so it is not recorded.
    if (data.meshes) this.asked.push({ ...data, meshes: data.meshes.map(({ key }) => key) });
    const listener = await this.#listening;
    listener({ data });
  }

  terminate(): void {
    this.ended = true;
  }
}
