/*
 * Reads the kinds of plate changer from the printer service under one fixed key, with
 * `live.changers` as what the reader follows.
 */
import type { ChangerKind } from "../../../protocol";
import { live } from "../../server/live.svelte";
import { type Reader, read } from "../../server/read.svelte";
import { printers } from "../../server/transport";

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
