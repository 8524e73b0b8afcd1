import type { ManifoldToplevel } from "manifold-3d";
import type { EngineMark } from "../../engine/records";
import { type BedItem, type ItemVolume, VolumeKind } from "../../protocol";
import type { Soup } from "../mesh/soup";
import { originsIn, type Solid, solidOf, soupOf } from "../mesh/workshop";
import { lettering } from "./engraving";

/** The letters of an id are this deep unless the person said otherwise, in mm. */
export const DEPTH = 0.4;

/** A part with all that is cut out of it, in its own frame. */
export interface Cut {
  /** Without what negative volumes take away. */
  body: Soup;
  /** For each triangle of the body that of the part which it is a piece of; -1 for none. */
  origins: ArrayLike<number>;
  /** With its marks cut in as well. */
  whole: Soup;
  /** What of it lies in each modifier, from 0 to 1. */
  modified: { volume: ItemVolume; share: number }[];
  /** Its mesh does not close, so that nothing could be cut. */
  open: boolean;
}

export function cutOut(
  tools: ManifoldToplevel,
  { volumes, engraveDepth }: BedItem,
  meshes: ReadonlyMap<string, Soup>,
  part: Soup,
  marks: readonly EngineMark[],
): Cut {
  const uncut = { body: part, origins: { length: 0 }, whole: part, modified: [], open: false };
  const texts = marks.filter(({ place, text }) => place && text);
  const shaping = volumes.filter(
    ({ kind }) => kind === VolumeKind.NEGATIVE || kind === VolumeKind.MODIFIER,
  );
  if (texts.length + shaping.length === 0) return uncut;
  const source = solidOf(tools, part);
  if (!source) return { ...uncut, open: true };

  const solids = (kind: VolumeKind) =>
    shaping.flatMap((volume) => {
      const mesh = volume.kind === kind ? meshes.get(volume.meshSha256) : undefined;
      const solid = mesh && solidOf(tools, mesh);
      return solid ? [{ volume, solid }] : [];
    });
  const without = (solid: Solid, gone: readonly Solid[]) =>
    gone.reduce((left, one) => left.subtract(one), solid);
  const negative = solids(VolumeKind.NEGATIVE).map(({ solid }) => solid);
  const body = without(source, negative);
  const letters = texts.flatMap(({ text = "", place }) =>
    place ? lettering(tools, text, place, engraveDepth || DEPTH) : [],
  );
  const whole = without(body, letters);
  const volume = whole.volume() || 1;
  return {
    ...(negative.length > 0
      ? { body: soupOf(body), origins: originsIn(body, source) }
      : { body: part, origins: uncut.origins }),
    whole: soupOf(whole),
    modified: solids(VolumeKind.MODIFIER).map(({ volume: modifier, solid }) => ({
      volume: modifier,
      share: whole.intersect(solid).volume() / volume,
    })),
    open: false,
  };
}
