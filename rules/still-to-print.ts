import { type Bed, BedState } from "../protocol";

/** Whether a bed is printed yet, or once more: also one that prints may have another print waiting. */
export const isStillToPrint = ({ state, queued }: Pick<Bed, "state" | "queued">): boolean =>
  queued > 0 || state === BedState.HELD || state === BedState.FAILED;
