import { READ, readForOther } from "./library/reader-process";
import { WORK, workForOther } from "./threads";

/** What a program that holds a quarn does when it is started to work for another run of itself. */
export const FOR_OTHER: Record<string, () => Promise<void>> = {
  [WORK]: workForOther,
  [READ]: readForOther,
};
