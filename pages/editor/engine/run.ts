import type { Action, Operation, Operations, Unanswered } from "../../../engine/records";
import { takeBytes } from "../../view3d/part-cache";
import { meshName } from "./meshes";
import { Runner, type SentMesh } from "./runner";

/** Placing marks never waits behind a layout: each has a worker. */
type Purpose = "layout" | "marks";

/** The engine declined; the message says why, for the person. */
export class Refused extends Error {}

/** An engine may ask for meshes that it no longer has, but not without end. */
const TRIES = 3;

const runners = new Map<Purpose, Runner>();

function runnerFor(purpose: Purpose): Runner {
  const known = runners.get(purpose);
  if (known) return known;
  const runner = new Runner(() => runners.delete(purpose));
  runners.set(purpose, runner);
  return runner;
}

/** Has the engine do something that takes the meshes of these keys. */
export async function run<Op extends Operation>(
  action: Action<Op>,
  keys: Iterable<string>,
  which: Purpose = "layout",
): Promise<Operations[Op]["answers"]> {
  const runner = runnerFor(which);
  const text = JSON.stringify(action);
  let wanted = keys;
  for (let tries = 0; tries < TRIES; tries++) {
    const meshes = await meshesFor(runner, wanted);
    const answer: Operations[Op]["answers"] & Unanswered = JSON.parse(
      await runner.ask(text, meshes),
    );
    const { missing = [], refused, error } = answer;
    if (refused) throw new Refused(refused);
    if (error) throw new Error(error);
    if (missing.length === 0) return answer;
    for (const key of missing) runner.given.delete(key);
    wanted = missing;
  }
  throw new Error("The layout engine does not take a part's mesh. Try again.");
}

/** Those that the runner has not been sent; from now on it has. */
async function meshesFor(runner: Runner, keys: Iterable<string>): Promise<SentMesh[]> {
  const lacking = [...new Set(keys)].filter((key) => key && !runner.given.has(key));
  const meshes = await Promise.all(
    lacking.map(async (key) => ({ key, bytes: await takeBytes(key), name: meshName(key) })),
  );
  for (const key of lacking) runner.given.add(key);
  return meshes;
}
