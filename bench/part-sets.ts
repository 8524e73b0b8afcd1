/*
 * Gives the shapes and the sets of parts that the layout is measured with. A list of corners
 * becomes an outline and then a solid, which is stored under a key; a set names such keys, and
 * they are dealt out in turn until its count is reached. Each key in a set has to be one of the
 * shapes, since the layout looks its mesh up by it.
 */
import { DEMO_PARTS } from "../quarn/mesh/demo-parts";
import { polygon, raised } from "../quarn/mesh/shapes";
import type { Soup } from "../quarn/mesh/soup";

/**
 * Numbers are taken in pairs: 0, 0, 90, 0, 0, 60 gives the corners (0, 0), (90, 0) and (0, 60).
 * Odd positions give nothing of their own, so the count of numbers has to be even. Each outline is
 * raised by 10.
 */
const flat = (...corners: number[]): Soup =>
  raised(polygon(corners.flatMap((x, i) => (i % 2 ? [] : [[x, corners[i + 1] as number]]))), 10);

/** By name; parts that people print, and outlines that boxes waste much room on. */
export const SHAPES = new Map<string, Soup>([
  ...DEMO_PARTS.map(({ key, shape }) => [key, shape()] as const),
  ["ell", flat(0, 0, 60, 0, 60, 20, 20, 20, 20, 60, 0, 60)],
  ["wedge", flat(0, 0, 90, 0, 0, 60)],
  ["bow", flat(0, 0, 70, 0, 70, 60, 54, 60, 54, 16, 16, 16, 16, 60, 0, 60)],
  [
    "cross",
    flat(
      20,
      0,
      40,
      0,
      40,
      20,
      60,
      20,
      60,
      40,
      40,
      40,
      40,
      60,
      20,
      60,
      20,
      40,
      0,
      40,
      0,
      20,
      20,
      20,
    ),
  ],
  ["bar", flat(0, 0, 180, 0, 180, 18, 0, 18)],
]);

/**
 * The demo parts alone, in their own order, without the outlines added above.
 */
const ALL = DEMO_PARTS.map(({ key }) => key);

/** A set of parts to lay out. */
export interface PartSet {
  /**
   * These words go into the text of the figure, so they have to agree with the count and keys
   * below them.
   */
  what: string;
  count: number;
  /** Which of the shapes, in turn. */
  of: string[];
  /** The plates that it may take; one part more takes most sets another. */
  plates: number;
}

/**
 * It has a name of its own because its layout is also timed, beside being the first of the sets.
 */
export const MIXED: PartSet = { what: "40 mixed parts", count: 40, of: ALL, plates: 3 };

export const SETS: PartSet[] = [
  MIXED,
  { what: "24 L shapes", count: 24, of: ["ell"], plates: 1 },
  { what: "27 phone stands", count: 27, of: ["stand"], plates: 3 },
  { what: "51 wedges", count: 51, of: ["wedge"], plates: 3 },
  { what: "32 bows", count: 32, of: ["bow"], plates: 2 },
  { what: "48 crosses", count: 48, of: ["cross"], plates: 3 },
  { what: "97 hooks, clips and rooks", count: 97, of: ["hook", "clip", "rook"], plates: 2 },
  { what: "44 gears and coasters", count: 44, of: ["gear", "pinion", "coaster"], plates: 3 },
  { what: "37 bars and L shapes", count: 37, of: ["bar", "ell"], plates: 2 },
  { what: "27 pots, vases and saucers", count: 27, of: ["pot", "vase", "saucer"], plates: 4 },
];

/**
 * The keys repeat from the start when they run out: 37 of bar and ell are 19 bars and 18 ells, the
 * first key getting the odd one.
 */
export const keysOf = ({ count, of }: PartSet): string[] =>
  Array.from({ length: count }, (_, i) => of[i % of.length] as string);
