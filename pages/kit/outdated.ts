import { BEYOND_REACH } from "../../bridge/beyond-reach";
import { computer } from "../data/computer.svelte";
import { shop } from "./shop";

/** Whoever is signed in reaches quarn through the account server. */
const unreached = () => `The ${computer().account ? "account" : "quarn"} server ${BEYOND_REACH}`;
/** Words stand at least this long, so that they can be read. */
const READ_MS = 5000;

/** Whether a reason says no more than that quarn cannot be reached, and it was heard since. */
export const isOutdated = (reason: string, said: number): boolean =>
  reason.startsWith(unreached()) && shop().heardAt > said + READ_MS;
