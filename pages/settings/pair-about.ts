import type { AboutResponse } from "../../protocol";
import { computer } from "../data/computer.svelte";
import { type Reader, read } from "../server/read.svelte";
import { pair } from "../server/transport";

const EVERY_MS = 60_000;

/** Follows who the quarn in use says it is. */
export function readAbout(): Reader<AboutResponse> {
  return read(
    () => (computer().configured ? { key: "pair/about", load: () => pair.about({}) } : undefined),
    { every: EVERY_MS, streamed: false },
  );
}
