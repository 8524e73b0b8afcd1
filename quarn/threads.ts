import { parentPort, Worker, workerData } from "node:worker_threads";
import { withRoom } from "./beds/rooms";
import { ownProgram } from "./own-program";
import { growth } from "./printers/growth";
import { sliceBed } from "./slicer/slice-bed";

/** What this program is started with to work for another. */
export const WORK = "work";

/** Work on the shapes of whole beds, which may take seconds. */
const WORKS = { slice: sliceBed, room: withRoom, growth };

type Works = typeof WORKS;
type Kind = keyof Works;
type Outcome<K extends Kind> = Awaited<ReturnType<Works[K]>>;

interface Order {
  kind: Kind;
  asked: never;
}

type Answer = { outcome: unknown } | { problem: string };

/** In bytes. */
const LARGE = 2 ** 20;

/** The large files among what is told, which are handed over: to copy them would hold up everybody. */
function largeIn(told: unknown): ArrayBuffer[] {
  const things = Object.values(Object(told)).flatMap((it) =>
    it instanceof Map ? [...it.values()] : it,
  );
  return things.flatMap((it) => {
    if (!ArrayBuffer.isView(it) || it.byteLength < LARGE) return [];
    const isWhole = it.byteLength === it.buffer.byteLength;
    return isWhole && it.buffer instanceof ArrayBuffer ? it.buffer : [];
  });
}

const done = async ({ kind, asked }: Order): Promise<unknown> => WORKS[kind](asked);

/** Has the work done in a thread of its own, so that calls need not wait. Its files are gone from here then. */
export async function apart<K extends Kind>(
  kind: K,
  asked: Parameters<Works[K]>[0],
): Promise<Outcome<K>> {
  const order = { kind, asked } as Order;
  const program = ownProgram();
  if (!program) return (await done(order)) as Outcome<K>;
  const transferList = largeIn(asked);
  const worker = new Worker(program, { argv: [WORK], workerData: order, transferList });
  const answer = await new Promise<Answer>((resolve, reject) => {
    worker.once("message", resolve);
    worker.once("error", reject);
    worker.once("exit", () => reject(new Error("The work on the bed ended too soon")));
  });
  if ("problem" in answer) throw new Error(answer.problem);
  return answer.outcome as Outcome<K>;
}

/** Does what this thread was started for. */
export async function workForOther(): Promise<void> {
  const answer: Answer = await done(workerData as Order).then(
    (outcome) => ({ outcome }),
    (error: Error) => ({ problem: error.message }),
  );
  parentPort?.postMessage(answer, "outcome" in answer ? largeIn(answer.outcome) : []);
}
