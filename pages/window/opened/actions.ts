/*
 * Puts the files of looks on a new or an existing bed, or imports one file as beds, and resolves
 * to a route. Both ways onto a bed go through put, which makes parts of the looks, adds them and
 * waits for the save, so the route comes only after that.
 */
import { create } from "@bufbuild/protobuf";
import { NewPartSchema } from "../../../protocol";
import { track } from "../../data/analytics.svelte";
import type { PartsTarget } from "../../incoming/parts-target";
import { live } from "../../server/live.svelte";
import { beds } from "../../server/transport";
import type { Look } from "./opened.svelte";

// What can be done with an opened file. Each gives the route on which its result is seen.

/** Is told where the parts are on their way to. */
type Follow = (to: PartsTarget) => void;

export async function newBed(looks: Look[], follow?: Follow): Promise<string> {
  const { newBedWith } = await import("../../editor/bed-of-parts");
  return newBedWith((bedId) => put(looks, bedId, follow));
}

export async function addToBed(looks: Look[], bedId: string, follow?: Follow): Promise<string> {
  await put(looks, bedId, follow);
  await live.refreshBeds([bedId]);
  return `/bed/${bedId}`;
}

async function put(looks: Look[], bedId: string, follow?: Follow): Promise<void> {
  const { editorFor, ontoBed } = await import("../../editor/editors");
  // A look without a file gives no part, so the count in the name is of parts, not looks.
  const parts = looks.flatMap(({ file: { file } }) =>
    file
      ? {
          part: create(NewPartSchema, { source: { case: "file", value: file }, copies: 1 }),
          name: file.name,
        }
      : [],
  );
  const [only, ...others] = parts;
  const name = only && others.length === 0 ? only.name : `${parts.length} files`;
  const to = ontoBed(bedId);
  // Handed over before the add begins, so that the caller can follow the parts while they are
  // still on their way.
  follow?.(to);
  await to.add(parts, name);
  await editorFor(bedId).document.savedInTheEnd();
}

export async function importAsBeds({ file: { file } }: Look): Promise<string> {
  const made = (await beds.importProject({ file })).beds;
  track("project_imported", { plates: made.length });
  await live.refreshBeds();
  return made[0] ? `/bed/${made[0].id}` : "/library/beds";
}
