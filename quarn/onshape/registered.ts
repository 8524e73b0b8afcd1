/*
 * Asks the part registry again about the latest version of each library entry that comes from
 * Onshape, and amends those whose part is found.
 */
import { RegistryState } from "../../protocol";
import { libraryOf } from "../library/library";
import type { Quarn } from "../quarn";
import { partAt } from "./documents";
import { registrationOf } from "./registry";

/** Has the library's parts carry what the part registry now says of them. */
export function askedAgain(quarn: Quarn): { asked: number; known: number } {
  const library = libraryOf(quarn);
  let [asked, known] = [0, 0];
  quarn.change(() => {
    for (const { id, latest } of quarn.entries.list()) {
      const taken = latest?.onshape && partAt(latest.onshape);
      if (!taken) continue;
      const registration = registrationOf(taken);
      library.amend(id, latest.id, { registration });
      asked += 1;
      if (registration.state === RegistryState.KNOWN) known += 1;
    }
  });
  // Entries without an Onshape part count in neither number; a CHANGED registration counts as
  // asked but not as known.
  return { asked, known };
}
