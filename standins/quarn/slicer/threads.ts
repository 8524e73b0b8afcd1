/*
 * Slices a bed in a worker thread, or in the asking thread when there is no program to start one
 * with. The order travels as workerData, and a single message brings back the outcome or the
 * sentence of the failure.
 */
import { parentPort, Worker, workerData } from "node:worker_threads";
import { ownProgram } from "../own-program";
import { type Order, type Outcome, sliceBed } from "./slice-bed";

/** What this program is started with to slice for another. */
export const SLICE = "slice";

type Answer = { outcome: Outcome } | { problem: string };

export async function slicedApart(order: Order): Promise<Outcome> {
  const program = ownProgram();
  if (!program) return sliceBed(order);
  const worker = new Worker(program, { argv: [SLICE], workerData: order });
  // The first event settles the promise, so the exit that follows a message changes nothing.
  const answer = await new Promise<Answer>((resolve, reject) => {
    worker.once("message", resolve);
    worker.once("error", reject);
    worker.once("exit", () => reject(new Error("The slicer ended too soon")));
  });
  if ("problem" in answer) throw new Error(answer.problem);
  return answer.outcome;
}

/** Slices the bed that this thread was started for. */
export async function sliceForOther(): Promise<void> {
  const answer: Answer = await sliceBed(workerData as Order).then(
    (outcome) => ({ outcome }),
    (error: Error) => ({ problem: error.message }),
  );
  parentPort?.postMessage(answer);
}
