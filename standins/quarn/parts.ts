import { beds } from "./beds/part";
import { library } from "./library/part";
import { onshape } from "./onshape/part";
import { pairing } from "./pairing/part";
import type { Part } from "./part";
import { printers } from "./printers/part";
import { queue } from "./queue/part";
import { rest } from "./settings/part";
import { slicer } from "./slicer/part";
import { watch } from "./watch/part";

/** Every part of the program; services that none of them has are refused as not implemented. */
export const PARTS: readonly Part[] = [
  pairing,
  watch,
  printers,
  slicer,
  library,
  beds,
  onshape,
  queue,
  rest,
];
