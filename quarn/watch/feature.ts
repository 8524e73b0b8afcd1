/*
 * Answers a watch call from the quarn's changes, passing on the printers listed at that moment and
 * the call's abort signal.
 */
import { WatchService } from "../../protocol";
import { type Feature, serve } from "../feature";

export const watch: Feature = {
  services: [
    serve(WatchService, (quarn) => ({
      watch: (_request, context) => quarn.changes.watch(quarn.printers.list(), context.signal),
    })),
  ],
};
