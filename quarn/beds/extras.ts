import type { MessageInitShape } from "@bufbuild/protobuf";
import { type BedItemSchema, VolumeKind } from "../../protocol";
import { drawn } from "../drawings";
import { DEMO_PARTS } from "../mesh/demo-parts";
import { middleOf, overhangs } from "../mesh/overhangs";
import { disc, raised, rounded, upright } from "../mesh/shapes";
import { moved, type Soup } from "../mesh/soup";
import { writeStl } from "../mesh/stl";
import type { Quarn } from "../quarn";

export type Extras = Omit<MessageInitShape<typeof BedItemSchema>, "$typeName">;

const USUAL_ANGLE = 30;
/** The hook's arm is pushed into a plate that is less high than this, in mm. */
const PLATE = 5;

/** On the front of the box. */
const FRONT = { x: 36, y: 0, z: 10, uX: 1, normalY: -1, capHeight: 9 };

/** The bed whose parts show all that a person can do to one, and what that is for each part. */
export const RICH = "Box for Anna";

export const extrasByPart = (quarn: Quarn): Promise<Record<string, Extras>> =>
  drawn(quarn, `extras of ${RICH}`, async () => {
    const volume = async (name: string, kind: VolumeKind, shape: Soup, settings = {}) => {
      const meshSha256 = await quarn.blobs.put(writeStl(shape));
      return { id: name.slice(0, 6).toLowerCase(), name, kind, meshSha256, settings };
    };
    const hole = moved(upright(raised(disc(0, 0, 5), 8)), 20, 5, 17);
    const floor = moved(raised(rounded(-1, -1, 82, 58, 6), 7), 0, 0, -1);
    const arm = moved(raised(rounded(0, 0, 8, 20, 2), 20), 13, 15, 25);
    return {
      "Screw box.stl": {
        volumes: [
          await volume("Cable hole", VolumeKind.NEGATIVE, hole),
          await volume("Sturdy floor", VolumeKind.MODIFIER, floor, {
            sparse_infill_density: "60%",
            wall_loops: "5",
          }),
        ],
        overrides: { layer_height: "0.24" },
        textMarks: [{ id: "b0c5e1", text: "Anna", place: FRONT }],
      },
      "Screw box lid.stl": {
        color: "#FFFFFF",
        colorCode: "11100",
        textMarks: [{ id: "a44a12", text: "Screws" }],
      },
      "Coat hook.stl": {
        supportPaint: painted(DEMO_PARTS.find(({ key }) => key === "hook")?.shape()),
        volumes: [await volume("Free of supports", VolumeKind.SUPPORT_BLOCKER, arm)],
      },
    };
  });

/** One half of what hangs from the hook is held, the other kept free. */
function painted(soup: Soup = new Float32Array()) {
  const hanging = overhangs(soup, USUAL_ANGLE).filter((at) => middleOf(soup, 9 * at)[2] > PLATE);
  const half = Math.ceil(hanging.length / 2);
  return { triangles: hanging.slice(0, half), blocked: hanging.slice(half) };
}
