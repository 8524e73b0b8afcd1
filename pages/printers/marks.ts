import type { PlateMark, Printer } from "../../protocol/gen/quarn/v1/quarn_pb";

/** Who last said whether the plate is clear; a print that ended on it says nothing worth showing. */
export function saidMark({ plateMark }: Printer): PlateMark | undefined {
  return plateMark?.how === "print" ? undefined : plateMark;
}
