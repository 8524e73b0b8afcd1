import { BEYOND_REACH } from "../../bridge/beyond-reach";
import { shop } from "./shop";

const UNREACHED = `The quarn server ${BEYOND_REACH}`;
/** Words stand at least this long, so that they can be read. */
const READ_MS = 5000;

/** Whether a reason says no more than that quarn cannot be reached, and it was heard since. */
export const isOutdated = (reason: string, said: number): boolean =>
  reason.startsWith(UNREACHED) && shop().heardAt > said + READ_MS;
