import type { BuildPlate } from "../../../protocol/gen/quarn/v1/quarn_pb";
import { live } from "../../data/live.svelte";
import { type Reader, read } from "../../data/read.svelte";
import { printers } from "../../data/transport";

/** Follows the person's build plates. */
export function readBuildPlates(): Reader<BuildPlate[]> {
  return read(
    () => ({
      key: "build-plates",
      load: async () => (await printers.listBuildPlates({})).plates,
    }),
    { follows: () => live.buildPlates },
  );
}

/** A printer's name, or its id where it is gone. */
export const printerName = (id: string) => live.printer(id)?.name ?? id;
