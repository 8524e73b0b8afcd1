/*
 * Runs one action on the meshes held: gathers the mesh keys it names, answers with those that are
 * missing, and otherwise hands the action to the function for its operation. A refusal becomes an
 * answer, while other failures go on to the caller.
 */
import { check } from "./check";
import { arrange, orient, put } from "./layouts";
import { markOnFace, marks } from "./marks/marks";
import type { Meshes } from "./meshes";
import type { Action, Operation, Operations, Unanswered } from "./records";
import { Refusal } from "./refusal";

type Does = {
  [Op in Operation]: (asks: Operations[Op]["asks"], meshes: Meshes) => Operations[Op]["answers"];
};

const DOES: Does = {
  arrange: (asks, meshes) => ({ laid: arrange(asks, meshes) }),
  orient: (asks, meshes) => ({ laid: orient(asks, meshes) }),
  put: (asks, meshes) => ({ laid: put(asks, meshes) }),
  // Does nothing of its own: run has by then found all the set's meshes held, and afterwards marks
  // them as last used.
  warm: () => ({}),
  faces: ({ keys }, meshes) => ({
    faces: Object.fromEntries(keys.map((key) => [key, meshes.get(key).best])),
  }),
  check: (asks, meshes) => ({ checked: check(asks, meshes) }),
  marks,
  markOnFace,
};

/** The meshes that an action is about. */
function keysOf(action: Action): string[] {
  // Copied, so that the pushes below leave the action's own list as it was.
  const keys = "keys" in action ? [...action.keys] : [];
  if ("set" in action)
    for (const { items } of action.set.beds) for (const { mesh } of items) keys.push(mesh);
  if ("items" in action) for (const { mesh } of action.items) keys.push(mesh);
  return keys;
}

export function run(action: Action, meshes: Meshes): object & Unanswered {
  const keys = keysOf(action);
  const missing = meshes.missing(keys);
  // Has to return before the try: trim gets each key and would throw on one not held.
  if (missing.length > 0) return { missing };
  const does = DOES[action.op] as ((asks: Action, meshes: Meshes) => object) | undefined;
  if (!does) return { error: `The layout engine cannot "${action.op}".` };
  try {
    return does(action, meshes);
  } catch (failure) {
    if (failure instanceof Refusal) return { refused: failure.message };
    throw failure;
  } finally {
    meshes.trim(keys);
  }
}
