import type { AboutResponse } from "../../protocol";
import { type Reader, read } from "../server/read.svelte";
import { pair } from "../server/transport";

const EVERY_MS = 60_000;

/** Follows who the quarn in use says it is. */
export function readAbout(): Reader<AboutResponse> {
  return read(() => ({ key: "pair/about", load: () => pair.about({}) }), {
    every: EVERY_MS,
    streamed: false,
  });
}
