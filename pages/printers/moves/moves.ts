import { Axis, type Printer } from "../../../protocol";
import { temp } from "../../data/formats";
import { running, whyNoCommands } from "../../data/printer-states";

export interface Move {
  axis: Axis;
  /** Its sign is the way along the axis. */
  millimeters: number;
}

export type PadWay = "up" | "right" | "down" | "left";
export type LiftWay = "up" | "down";
export type Step = 1 | 10;

export type KeyMove =
  { to: "pad"; way: PadWay; step: Step } | { to: "z"; way: LiftWay; step: Step };

/** How much filament one press feeds or draws back. */
export const EXTRUDE_MM = 10;
/** A colder nozzle does not move filament, in °C. */
const MIN_EXTRUDE_C = 170;
export const HOME_FIRST = "Home it first";

export const toward = { up: "back", down: "forward", left: "left", right: "right" };

/** A pad key's move: up moves the head away from the person, or the bed towards them. */
export function padMove(bedMovesY: boolean, way: PadWay, millimeters: number): Move {
  if (way === "left" || way === "right")
    return { axis: Axis.X, millimeters: way === "right" ? millimeters : -millimeters };
  const forth = (way === "up") !== bedMovesY;
  return { axis: Axis.Y, millimeters: forth ? millimeters : -millimeters };
}

/** Z is the gap between nozzle and bed: it shrinks as a bed rises, and grows as a head does. */
export function zMove(bedMovesY: boolean, way: LiftWay, millimeters: number): Move {
  const apart = (way === "up") === bedMovesY;
  return { axis: Axis.Z, millimeters: apart ? millimeters : -millimeters };
}

export function extruderMove(extrude: boolean): Move {
  return { axis: Axis.E, millimeters: extrude ? EXTRUDE_MM : -EXTRUDE_MM };
}

export function whatMoves(bedMovesY: boolean): { pad: string; z: string } {
  return bedMovesY ? { pad: "Head and bed", z: "Head" } : { pad: "Head", z: "Bed" };
}

export function padTitle(bedMovesY: boolean, way: PadWay, millimeters: number): string {
  const who = bedMovesY && (way === "up" || way === "down") ? "Bed" : "Head";
  return `${who} ${toward[way]} ${millimeters} mm`;
}

export function zTitle(bedMovesY: boolean, way: LiftWay, millimeters: number): string {
  return `${whatMoves(bedMovesY).z} ${way} ${millimeters} mm`;
}

const arrows: Record<string, PadWay> = {
  ArrowUp: "up",
  ArrowDown: "down",
  ArrowLeft: "left",
  ArrowRight: "right",
};
const pages: Record<string, LiftWay> = { PageUp: "up", PageDown: "down" };

type Keys = Pick<KeyboardEvent, "key" | "shiftKey" | "metaKey" | "ctrlKey" | "altKey">;

/** What a key of the keyboard moves, if anything. */
export function keyMove({ key, shiftKey, metaKey, ctrlKey, altKey }: Keys): KeyMove | undefined {
  if (metaKey || ctrlKey || altKey) return undefined;
  const step = shiftKey ? 10 : 1;
  const arrow = arrows[key];
  if (arrow) return { to: "pad", way: arrow, step };
  const page = pages[key];
  return page && { to: "z", way: page, step };
}

/** Why nothing of a printer can be moved; empty when it can. */
export function blocked(p: Printer): string {
  if (!p.online) return `${p.name} is offline.`;
  if (running(p)) return `${p.name} has a print on it. It can be moved once the print is over.`;
  const why = whyNoCommands(p);
  return why && `${why}.`;
}

export function arrowsBlocked({ homed }: Printer): string {
  return homed ? "" : HOME_FIRST;
}

export function extruderBlocked({ temperatures: heat }: Printer): string {
  if ((heat?.nozzle ?? 0) >= MIN_EXTRUDE_C) return "";
  if (!heat) return `The nozzle must be at ${MIN_EXTRUDE_C}° or more.`;
  return `The nozzle is at ${temp(heat.nozzle)}. It must be at ${MIN_EXTRUDE_C}° or more.`;
}
