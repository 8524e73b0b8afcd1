import { type Entry, RegistryState } from "../../../protocol";
import { type ShownBadge, shownOf } from "../../prints/badges";

/** What the part registry says of a part's newest state; nothing where it says nothing. */
export function registryBadge({ latest }: Entry): ShownBadge | undefined {
  const registration = latest?.registration;
  if (registration?.state !== RegistryState.CHANGED) return shownOf(registration);
  const tip = `This state of the part is no version the registry has. The newest it has is ${registration.newestMark}.`;
  return { label: "Not registered", tone: "orange", tip };
}
