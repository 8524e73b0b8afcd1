/*
 * Keeps one worker and matches its answers to requests by number. The start loads the engine's
 * file, joins its program with the message handler into one script, and hands over the wasm;
 * requests made meanwhile wait on that promise. A single timer watches for silence while anything
 * is owed. A failed start, an error or silence ends the runner for good, and its owner is told so
 * that it can make another.
 */
import { programIn } from "../../../engine/program";
import handler from "./worker.js?raw";

export interface SentMesh {
  key: string;
  bytes: Uint8Array;
  name: string;
}

interface Waiting {
  resolve: (answer: string) => void;
  reject: (failure: Error) => void;
}

/** A worker that owes an answer and has given none for this long has stopped. */
const SILENT_MS = 60_000;

/**
 * Counts across all runners, so a number is never shared between two.
 */
let asked = 0;

/** A worker with an engine of its own. Once it has ended, all that it owed has failed. */
export class Runner {
  /** The meshes that it was sent. */
  readonly given = new Set<string>();
  readonly #waiting = new Map<number, Waiting>();
  readonly #worker: Promise<Worker>;
  readonly #ended: () => void;
  #silence: ReturnType<typeof setTimeout> | undefined;
  #failure: Error | undefined;

  constructor(ended: () => void) {
    this.#ended = ended;
    this.#worker = this.#start();
    this.#worker.catch((failure) => this.#end(failure));
  }

  /** Sends an action as JSON; gives its answer. */
  ask(action: string, meshes: SentMesh[]): Promise<string> {
    const id = ++asked;
    return new Promise((resolve, reject) => {
      // Nothing would answer a request made after the end, so it fails at once.
      if (this.#failure) return reject(this.#failure);
      this.#waiting.set(id, { resolve, reject });
      // Only the first owed request starts the clock; later ones do not extend it, but an answer
      // does. Loading the engine counts too.
      if (this.#waiting.size === 1) this.#listen();
      this.#worker.then((worker) => worker.postMessage({ id, meshes, action })).catch(reject);
    });
  }

  async #start(): Promise<Worker> {
    const wasm = await window.quarn.engine().catch(() => {
      throw new Error("The layout engine's file is missing. Install quarn again.");
    });
    const program = await programIn(wasm).catch(() => {
      throw new Error("The layout engine's file is damaged. Install quarn again.");
    });
    const script = new Blob([program, "\n", handler], { type: "text/javascript" });
    const worker = new Worker(URL.createObjectURL(script));
    worker.onmessage = ({ data }) => this.#take(data);
    worker.onerror = () => this.#stop();
    // The buffer is transferred, not copied, so the program must have been read from it before.
    worker.postMessage({ wasm }, [wasm.buffer]);
    return worker;
  }

  #take({ id, answer }: { id: number; answer: string }): void {
    const waiting = this.#waiting.get(id);
    this.#waiting.delete(id);
    this.#listen();
    waiting?.resolve(answer);
  }

  #listen(): void {
    clearTimeout(this.#silence);
    if (this.#waiting.size > 0) this.#silence = setTimeout(() => this.#stop(), SILENT_MS);
  }

  #stop(): void {
    this.#worker.then((worker) => worker.terminate()).catch(() => {});
    this.#end(new Error("The layout engine stopped. Try again."));
  }

  #end(failure: Error): void {
    clearTimeout(this.#silence);
    this.#failure = failure;
    // The owner forgets this runner before the callers hear of the failure, so a retry gets a new
    // one.
    this.#ended();
    for (const { reject } of this.#waiting.values()) reject(failure);
    this.#waiting.clear();
  }
}
