import type { BuildPlate } from "../../../protocol";
import { live } from "../../server/live.svelte";
import { type Reader, read } from "../../server/read.svelte";
import { printers } from "../../server/transport";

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
