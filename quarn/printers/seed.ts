/*
 * Fills a new quarn with a demonstration shop: simulated machines, the printers made from them,
 * build plates and two kinds of changer. Machines and printers are separate tables: a machine is
 * what stands on the network, and it becomes one of quarn's printers only when its access code is
 * stored as known and `printerOf` has made a record of it. The constants are built while the
 * module loads, and `seedPrinters` then puts them in as one change. The seed decides how far it
 * goes: "empty" adds no printers, "large" adds the farm to the shop.
 */
import { create } from "@bufbuild/protobuf";
import {
  BuildPlateSide,
  ChangerKindSchema,
  ChangerSort,
  type PresetSetting,
  PresetSettingSchema,
} from "../../protocol";
import type { Seed } from "../feature";
import type { Quarn } from "../quarn";
import { printerOf } from "./adding";
import { createPlate, putPlate } from "./build-plates";
import { END_GCODE, KEEP_OUT, loadPlates, putKind, setChanger } from "./changers";
import type { Machine, Reel } from "./machines";
import { EXTERNAL } from "./trays";

/** What an A1 or a P1 shows on its screen as its access code, as it stands in the drawings of that screen. */
export const ACCESS_CODE = "90617294";
/** The same on the screen of an X1 or an H2D. */
const LARGE_SCREEN_CODE = "q7w3e9r5";

/**
 * Found by the machine's name; a name that is not here gets a single white reel on the external
 * holder. The first number is the tray's index, counted from 0, so index 2 is what `trayName`
 * calls AMS slot 3.
 */
const REELS: Record<string, readonly Reel[]> = {
  Alder: [
    [0, "B-PLA-MATTE", "#B15533", 72],
    [1, "B-PLA-MATTE", "#FFFFFF", 41],
    [2, "B-PLA-MATTE", "#68724D", 88],
    [3, "B-PLA-BASIC", "#FEC600", 15],
  ],
  Birch: [
    [0, "B-PETG-HF", "#000000", 64],
    [1, "B-PETG-HF", "#F75403", 93],
    [2, "B-PLA-BASIC", "#0056B8", 37],
    [3, "B-PLA-BASIC", "#FFFFFF", 80],
  ],
  Cedar: [
    [0, "B-PLA-BASIC", "#000000", 55],
    [1, "B-PLA-BASIC", "#FFFFFF", 28],
    [2, "B-PLA-BASIC", "#C12E1F", 90],
    [3, "B-ASA", "#ADB1B2", 66],
    [EXTERNAL, "B-TPU-95A", "#000000"],
  ],
  Maple: [
    [0, "B-PLA-MATTE", "#0078BF"],
    [1, "B-PLA-MATTE", "#F7D959", 82],
    [2, "B-PLA-MATTE", "#FFFFFF", 97],
    [3, "B-PETG-HF", "#FFFFFF", 60],
  ],
  Rowan: [[EXTERNAL, "G-PLA", "#8E9089"]],
};

/**
 * Called while the module loads, so the codes and `REELS` must stand above the lists that use it.
 * The model's first letters choose the access code: X1C and H2D get the large screen's, A1 and P1S
 * the other. `knownCode` stays empty until `seedPrinters` adds the printer.
 */
const machine = (id: string, name: string, model: string, last: number): Machine => ({
  id,
  name,
  model,
  host: `192.168.1.${last}`,
  accessCode: /^(X1|H2)/.test(model) ? LARGE_SCREEN_CODE : ACCESS_CODE,
  knownCode: "",
  heard: true,
  on: true,
  lanOnly: true,
  developerMode: true,
  camera: true,
  reels: REELS[name] ?? [[EXTERNAL, "G-PLA", "#FFFFFF"]],
});

/** The printers of a small shop: serial numbers tell the models. */
export const SHOP: readonly Machine[] = [
  machine("03919C451602187", "Alder", "A1", 41),
  machine("01P09C480300514", "Birch", "P1S", 42),
  machine("00M09D492001763", "Cedar", "X1C", 43),
  machine("09400A531100326", "Maple", "H2D", 44),
  machine("03919D472200951", "Rowan", "A1", 45),
];

/** Others on the network, not added yet. One has just been unpacked, one was never named. */
const OTHERS: readonly Machine[] = [
  machine("0300CA510400273", "Hazel", "A1 mini", 46),
  machine("01S00C370700418", "", "P1P", 48),
  {
    ...machine("01P00A431500882", "Juniper", "P1S", 47),
    lanOnly: false,
    developerMode: false,
    unpacked: true,
  },
];

/** Seven more make a farm. */
const FARM: readonly Machine[] = ["Aspen", "Elm", "Fir", "Larch", "Linden", "Oak", "Spruce"].map(
  (name, at) => {
    // Only the first four of the shop serve as patterns, over and over: Linden, at 4, is like
    // Alder again.
    const like = SHOP[at % 4] as Machine;
    // The start of the serial number stays, since it tells the model; the last three digits make
    // it unique. For Linden, an ending of 2187 becomes 2704.
    const id = `${like.id.slice(0, -3)}${700 + at}`;
    // The farm's names are not in `REELS`, so without the pattern's reels each would have just the
    // white one.
    return { ...machine(id, name, like.model, 60 + at), reels: like.reels };
  },
);

const setting = (key: string, values: string[], list = false): PresetSetting =>
  create(PresetSettingSchema, { key, values, list });

/**
 * The four corners of `KEEP_OUT` enclose a strip 256 wide and 8 deep along the edge where y is 0.
 * They are a list of values, while the G-code is one string with line breaks in it.
 */
const STACK = create(ChangerKindSchema, {
  id: "plate-stack",
  name: "Plate stack",
  sort: ChangerSort.STACK,
  models: ["A1", "P1S", "X1C"],
  builtIn: true,
  settings: [
    setting(END_GCODE, [
      "; the plate is pushed out and the next one drawn in\nG28\nG1 Z120 F900\nG1 Y256 F3000\nG1 Y-12 F1200\nG1 Y128 F3000\nM84",
    ]),
    setting(KEEP_OUT, ["0x0", "256x0", "256x8", "0x8"], true),
  ],
});

/**
 * `M190 R28` waits until the bed has cooled to 28 degrees, so the head starts pushing only after
 * that.
 */
const CLEARER = create(ChangerKindSchema, {
  id: "plate-clearer",
  name: "Plate clearer",
  sort: ChangerSort.CLEARER,
  builtIn: true,
  settings: [
    setting(END_GCODE, [
      "; the plate cools, then the head pushes the parts off\nM140 S0\nM190 R28\nG1 Z4 F900\nG1 Y256 F1500\nG1 Y0 F1500\nM84",
    ]),
  ],
});

/**
 * The order counts: the first four are put on the first four printers of `SHOP`, which gives
 * "Large" to the H2D. The fifth lies on no printer.
 */
const PLATES = [
  ["Textured PEI Plate", "C", "smooth side", "rough side"],
  ["Textured PEI Plate", "D", "", ""],
  ["Smooth PEI Plate", "Blue tag", "", ""],
  ["Textured PEI Plate", "Large", "", ""],
  ["Cool Plate", "", "", ""],
] as const;

export function seedPrinters(quarn: Quarn, seed: Seed): void {
  // One change, so that a seed that throws halfway leaves nothing behind.
  quarn.change(() => {
    putKind(quarn, STACK);
    putKind(quarn, CLEARER);
    // `OTHERS` are put in only here, as machines, so they can be found on the network but are not
    // among quarn's printers.
    for (const one of [...SHOP, ...OTHERS]) quarn.machines.put(one);
    if (seed === "empty") return;
    for (const one of seed === "large" ? [...SHOP, ...FARM] : SHOP) {
      // Puts the shop's machines a second time, now with a known code, and the farm's for the
      // first time. The printer is made from the record that comes back.
      const known = quarn.machines.put({ ...one, knownCode: one.accessCode });
      quarn.printers.put(printerOf(quarn, known));
    }
    const plates = PLATES.map(([type, name, firstSide, secondSide]) =>
      createPlate(quarn, { type, name, firstSide, secondSide }),
    );
    const ids = SHOP.map(({ id }) => id);
    for (const at of [0, 1, 2, 3])
      putPlate(quarn, ids[at] ?? "", plates[at]?.id ?? "", BuildPlateSide.FIRST, "quarn");
    // The first printer is an A1, one of the models `STACK` names, and the kind was put in above
    // under this id. The changer is set before plates are loaded into it.
    setChanger(quarn, ids[0] ?? "", STACK.id, [], "quarn");
    loadPlates(quarn, ids[0] ?? "", 8, "quarn");
  });
}
