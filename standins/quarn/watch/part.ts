/*
 * Answers a watch request with the quarn's changes, given its printers and the request's signal.
 */
import { WatchService } from "../../../protocol";
import { type Part, serve } from "../part";

export const watch: Part = {
  services: [
    serve(WatchService, (quarn) => ({
      watch: (_request, context) => quarn.changes.watch(quarn.printers.list(), context.signal),
    })),
  ],
};
