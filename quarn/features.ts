import { beds } from "./beds/feature";
import { clients } from "./clients/feature";
import type { Feature } from "./feature";
import { earlierCopy } from "./keeping/earlier-copy";
import { keeping } from "./keeping/feature";
import { library } from "./library/feature";
import { notices } from "./notices/feature";
import { onshape } from "./onshape/feature";
import { pairing } from "./pairing/feature";
import { printers } from "./printers/feature";
import { queue } from "./queue/feature";
import { settings } from "./settings/feature";
import { slicer } from "./slicer/feature";
import { statistics } from "./statistics/feature";
import { watch } from "./watch/feature";

/** Every feature of the program. */
export const FEATURES: readonly Feature[] = [
  earlierCopy,
  pairing,
  watch,
  printers,
  slicer,
  library,
  beds,
  onshape,
  queue,
  settings,
  notices,
  statistics,
  clients,
  keeping,
];
