import { UnderWay } from "../data/under-way";

/** The beds on their way into the queue, by their ids, whichever page has sent them there. */
export const beingQueued = new UnderWay();
