import { picture } from "../mesh/picture";
import type { Quarn } from "../quarn";

/** What the printer's camera sees now; nothing while it has no picture. */
export function cameraPicture(quarn: Quarn, id: string): Uint8Array | undefined {
  const machine = quarn.machines.get(id);
  if (!machine?.on || !machine.camera || !quarn.printers.has(id)) return undefined;
  return picture([], 640, 360);
}
