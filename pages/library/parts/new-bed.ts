import { track } from "../../data/analytics.svelte";
import { editorFor } from "../../editor/editors";
import { live } from "../../server/live.svelte";
import { beds } from "../../server/transport";
import type { EntryAsked } from "../shelf.svelte";

/** Makes a bed with these parts on, laid out where they fit, and gives its route. */
export async function newBedOfParts(parts: EntryAsked[]): Promise<string> {
  const { bed } = await beds.createBed({});
  track("bed_made");
  const id = bed?.id ?? "";
  await editorFor(id).incoming.addEntries(parts);
  await live.refreshBeds([id]);
  return `/bed/${id}`;
}
