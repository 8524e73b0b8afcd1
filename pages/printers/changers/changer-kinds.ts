import type { ChangerKind } from "../../../protocol/gen/quarn/v1/quarn_pb";
import { live } from "../../data/live.svelte";
import { type Reader, read } from "../../data/read.svelte";
import { printers } from "../../data/transport";

/** Follows the kinds of plate changer. */
export function readKinds(): Reader<ChangerKind[]> {
  return read(
    () => ({
      key: "changer-kinds",
      load: async () => (await printers.listChangerKinds({})).kinds,
    }),
    { follows: () => live.changers },
  );
}
