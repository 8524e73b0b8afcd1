/*
 * Answers getStats with what a quarn's prints and log add up to, and begins noting its running
 * hours at the start.
 */
import { StatsService } from "../../protocol";
import { type Feature, serve } from "../feature";
import { followHours } from "./hours-on";
import { statistics as statisticsOf } from "./statistics";

export const statistics: Feature = {
  services: [
    serve(StatsService, (quarn) => ({
      getStats: ({ from, to, zone }) => statisticsOf(quarn, Number(from), Number(to), zone),
    })),
  ],
  start: followHours,
};
