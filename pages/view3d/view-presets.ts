/*
 * Holds the table of how each CAD program turns, pans and zooms, and answers which move a gesture
 * makes. A stored id is first resolved to a preset, whose drags or swipes are then searched with
 * the keys held. Both searches compare keys as whole sets, so an extra key prevents a match. A
 * drag without a match does nothing, whereas a swipe falls back to a default move.
 */
import { ViewControls } from "../../protocol";

export type ViewMove = "turn" | "pan" | "zoom";
export type ViewButton = "left" | "middle" | "right";
export type ViewKey = "ctrl" | "shift" | "command" | "alt" | "f2" | "f3" | "f4";

/** A two-finger swipe on a trackpad. */
export interface ViewSwipe {
  /**
   * Exactly the keys that must be held, in any order; an empty list means none.
   */
  keys: ViewKey[];
  does: ViewMove;
}

export interface ViewDrag extends ViewSwipe {
  button: ViewButton;
}

/** How a CAD program turns, pans and zooms. Of several entries that match, the first holds. */
export interface ViewPreset {
  id: ViewControls;
  name: string;
  drags: ViewDrag[];
  swipes: ViewSwipe[];
  /** A turn is about the point under the pointer. */
  pivots?: boolean;
}

/** In force while nobody has chosen. */
export const DEFAULT = ViewControls.ONSHAPE;

/**
 * Copies nothing: the entry keeps the very key list that it is given.
 */
function drag(button: ViewButton, keys: ViewKey[], does: ViewMove): ViewDrag {
  return { button, keys, does };
}

export function swipe(keys: ViewKey[], does: ViewMove): ViewSwipe {
  return { keys, does };
}

/**
 * Several presets share this one array, so changing it in place would change them all.
 */
const TRACKPAD = [swipe([], "turn"), swipe(["shift"], "pan")];

/** Alt (Option) with the left button stands in for a middle button. */
function withOption(drags: ViewDrag[]): ViewDrag[] {
  const middle = drags.filter(({ button }) => button === "middle");
  // The copies follow the originals, so an entry already in the list wins over a copy with the
  // same keys. For example, middle with Shift for zoom adds left with Alt and Shift for zoom.
  return [...drags, ...middle.map(({ keys, does }) => drag("left", ["alt", ...keys], does))];
}

/**
 * The order matters: the first entry is what an unknown id gets.
 */
export const PRESETS: ViewPreset[] = [
  {
    id: ViewControls.ONSHAPE,
    name: "Onshape",
    drags: [drag("right", [], "turn"), drag("middle", [], "pan"), drag("right", ["ctrl"], "pan")],
    swipes: TRACKPAD,
    pivots: true,
  },
  {
    id: ViewControls.BAMBU_STUDIO,
    name: "Bambu Studio",
    drags: [drag("left", [], "turn"), drag("right", [], "pan")],
    swipes: TRACKPAD,
  },
  {
    id: ViewControls.SOLIDWORKS,
    name: "SolidWorks",
    drags: withOption([
      drag("middle", [], "turn"),
      drag("middle", ["command"], "pan"),
      drag("middle", ["shift"], "zoom"),
    ]),
    swipes: TRACKPAD,
  },
  {
    id: ViewControls.FUSION,
    name: "Fusion",
    drags: withOption([
      drag("middle", [], "pan"),
      drag("middle", ["shift"], "turn"),
      drag("middle", ["ctrl", "shift"], "zoom"),
    ]),
    swipes: [swipe([], "pan"), swipe(["shift"], "turn")],
  },
  {
    id: ViewControls.INVENTOR,
    name: "Inventor",
    drags: [
      drag("middle", [], "pan"),
      drag("middle", ["shift"], "turn"),
      drag("left", ["f2"], "pan"),
      drag("left", ["f3"], "zoom"),
      drag("left", ["f4"], "turn"),
    ],
    swipes: TRACKPAD,
  },
  {
    id: ViewControls.AUTOCAD,
    name: "AutoCAD",
    drags: withOption([drag("middle", [], "pan"), drag("middle", ["shift"], "turn")]),
    swipes: [swipe([], "pan"), swipe(["shift"], "turn")],
  },
  {
    id: ViewControls.BLENDER,
    name: "Blender",
    drags: withOption([
      drag("middle", [], "turn"),
      drag("middle", ["shift"], "pan"),
      drag("middle", ["ctrl"], "zoom"),
    ]),
    swipes: [
      swipe([], "turn"),
      swipe(["shift"], "pan"),
      swipe(["command"], "zoom"),
      swipe(["ctrl"], "zoom"),
    ],
  },
  {
    id: ViewControls.RHINO,
    name: "Rhino",
    drags: [
      drag("right", [], "turn"),
      drag("right", ["shift"], "pan"),
      drag("right", ["command"], "zoom"),
    ],
    swipes: [swipe([], "turn"), swipe(["shift"], "pan")],
  },
  {
    id: ViewControls.SKETCHUP,
    name: "SketchUp",
    drags: [
      drag("middle", [], "turn"),
      drag("middle", ["shift"], "pan"),
      drag("left", ["ctrl", "command"], "turn"),
      drag("left", ["ctrl", "command", "shift"], "pan"),
    ],
    swipes: [swipe([], "turn"), swipe(["shift"], "pan"), swipe(["ctrl"], "zoom")],
  },
];

/**
 * Takes any id, even one that a newer server might send: 99 matches nothing and gives the first
 * preset. The table must therefore never be empty.
 */
export function presetOf(id: ViewControls): ViewPreset {
  return PRESETS.find((preset) => preset.id === id) ?? (PRESETS[0] as ViewPreset);
}

/** What pressing a button does with exactly these keys held; nothing means the press is not the view's. */
export function dragOf(
  preset: ViewPreset,
  button: ViewButton,
  held: ViewKey[],
  mac: boolean,
): ViewMove | undefined {
  // Shift with a button that has only a bare entry gives undefined, because there is no fallback
  // to fewer keys.
  return preset.drags.find((entry) => entry.button === button && sameKeys(entry.keys, held, mac))
    ?.does;
}

/**
 * Unlike a drag, a swipe gets a move in every case: the exact match first, then the entry without
 * keys, then zoom. In Fusion a swipe with Alt matches no entry, so it pans as a bare one does.
 */
export function swipeOf(preset: ViewPreset, held: ViewKey[], mac: boolean): ViewMove {
  const { swipes } = preset;
  const bare = swipes.find(({ keys }) => keys.length === 0);
  return (swipes.find(({ keys }) => sameKeys(keys, held, mac)) ?? bare)?.does ?? "zoom";
}

/** Off a Mac one Ctrl key answers to both "ctrl" and "command". */
function sameKeys(a: ViewKey[], b: ViewKey[], mac: boolean): boolean {
  // Renaming comes before the Set, so that off a Mac "ctrl" and "command" together become a single
  // "command". Sorting then makes the order of the keys irrelevant. On a Mac the same pair stays
  // "command,ctrl".
  const canonical = (keys: ViewKey[]) =>
    [...new Set(keys.map((key) => (key === "ctrl" && !mac ? "command" : key)))].sort().join();
  return canonical(a) === canonical(b);
}

/**
 * Expects lower-case names: "F2" would not count.
 */
export function isFunctionKey(key: string): boolean {
  return key === "f2" || key === "f3" || key === "f4";
}
