import { create } from "@bufbuild/protobuf";
import { type Temperatures, TemperaturesSchema } from "../../protocol";

const ROOM = 24;

/** What nozzle and bed are heated to, in °C. */
const TARGETS: Record<string, readonly [nozzle: number, bed: number]> = {
  PLA: [220, 60],
  PETG: [255, 70],
  ABS: [270, 90],
  ASA: [270, 95],
  TPU: [230, 35],
};

/** Degrees a heater gains in a second, and what it loses when it is off. */
const NOZZLE = { up: 4, down: 1.2 };
const BED = { up: 0.9, down: 0.08 };

export const cold = () =>
  create(TemperaturesSchema, { nozzle: ROOM, nozzleTarget: 0, bed: ROOM, bedTarget: 0 });

/** A heater drifts a little around what it is set to. */
function toward(now: number, target: number, pace: typeof NOZZLE, seconds: number, at: number) {
  const wanted = target || ROOM;
  const next =
    now < wanted
      ? Math.min(wanted, now + pace.up * seconds)
      : Math.max(wanted, now - pace.down * seconds);
  const drift = target && next === wanted ? Math.sin(at / 7) * 0.4 : 0;
  return Math.round((next + drift) * 10) / 10;
}

/** The heaters set to what a material needs; to nothing without one. */
export function heatedFor(now: Temperatures | undefined, material = ""): Temperatures {
  const [nozzleTarget, bedTarget] = material ? (TARGETS[material] ?? [220, 60]) : [0, 0];
  return { ...(now ?? cold()), nozzleTarget, bedTarget };
}

/** How warm the heaters are some seconds later; `at` moves their drift on. */
export function warmed(now: Temperatures, seconds: number, at = 0): Temperatures {
  return {
    ...now,
    nozzle: toward(now.nozzle, now.nozzleTarget, NOZZLE, seconds, at),
    bed: toward(now.bed, now.bedTarget, BED, seconds, at + 3),
  };
}
