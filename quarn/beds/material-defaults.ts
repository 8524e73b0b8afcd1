/*
 * Gives the table of brim defaults by material, which `defaultsOf` searches when a bed's settings
 * leave its brim open.
 */
import type { MaterialDefault } from "../../protocol";
import type { Quarn } from "../quarn";

type Defaults = Pick<MaterialDefault, "material" | "brim" | "brimFromMm">;

/**
 * A material found in no row gets a record with just its name.
 */
const USUAL: Defaults[] = [
  { material: "PLA", brim: false, brimFromMm: 0 },
  { material: "PETG", brim: true, brimFromMm: 150 },
  { material: "ABS", brim: true, brimFromMm: 0 },
  { material: "ASA", brim: true, brimFromMm: 0 },
  { material: "TPU", brim: false, brimFromMm: 0 },
];

/** What beds of a material get unless they say otherwise. */
export const materialDefaults = (quarn: Quarn) =>
  quarn.note<Defaults[]>("material defaults", USUAL);
