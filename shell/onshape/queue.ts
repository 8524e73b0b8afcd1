import type { OnshapeQueueSnapshot } from "../../bridge/records";

/** Least time between the end of one request to Onshape and the start of the next. */
export const GAP_MS = 500;

export const onshapeQueue = (): OnshapeQueueSnapshot => ({
  waiting: [],
  done: [],
  held: [],
  burst: { done: 0, total: 0 },
  gapMs: GAP_MS,
});
