import type { Action, Operation, Operations, Unanswered } from "../../../engine/records";
import { boxCorners } from "../../../geometry/box";
import { stlFile } from "../../../geometry/stl";
import { message } from "../../data/formats";
import { shortName } from "../../data/names";
import { takeBytes } from "../../view3d/part-cache";
import type { NeededMesh } from "./meshes";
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

/** What the engine answers, with why the files of some meshes could not be had, by their keys. */
type Answer<Op extends Operation> = Operations[Op]["answers"] & {
  unread: ReadonlyMap<string, string>;
};

/** Has the engine do something that takes these meshes. */
export async function run<Op extends Operation>(
  action: Action<Op>,
  meshes: Iterable<NeededMesh>,
  which: Purpose = "layout",
): Promise<Answer<Op>> {
  const runner = runnerFor(which);
  const text = JSON.stringify(action);
  const needed = new Map<string, NeededMesh>();
  for (const mesh of meshes) {
    const other = needed.get(mesh.key);
    if (mesh.key && (!other || other.size)) needed.set(mesh.key, mesh);
  }
  const unread = new Map<string, string>();
  for (let tries = 0; tries < TRIES; tries++) {
    const sent = await sentTo(runner, needed.values(), unread);
    const answer: Operations[Op]["answers"] & Unanswered = JSON.parse(await runner.ask(text, sent));
    const { missing = [], refused, error } = answer;
    if (refused) throw new Refused(refused);
    if (error) throw new Error(error);
    if (missing.length === 0) return { ...answer, unread };
    for (const key of missing) runner.given.delete(key);
  }
  throw new Error("The layout engine does not take a part's mesh. Try again.");
}

/** Those that the runner has not been sent. It keeps all but the boxes that stand in for files. */
async function sentTo(
  { given }: Runner,
  needed: Iterable<NeededMesh>,
  unread: Map<string, string>,
): Promise<SentMesh[]> {
  const lacking = [...needed].filter(({ key }) => !given.has(key));
  const sent = await Promise.all(
    lacking.map(async ({ key, name, size }) => {
      try {
        return { key, name, bytes: await takeBytes(key) };
      } catch (failure) {
        const why = message(failure);
        if (!size) throw new Error(`${shortName(name)}: ${why}`);
        unread.set(key, why);
        return { key, name, bytes: stlFile(boxCorners(size.x, size.y, size.z)) };
      }
    }),
  );
  for (const { key } of sent) if (!unread.has(key)) given.add(key);
  return sent;
}
