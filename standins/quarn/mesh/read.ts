import { readObj } from "./obj";
import { joined, type Soup } from "./soup";
import { readStl } from "./stl";
import { readProject } from "./three-mf";
import { unpack } from "./zip";

const PART = /\.(stl|obj|3mf|step|stp|amf|glb|gltf|fbx)$/i;

export const isPart = (name: string) => PART.test(name) && !/\.gcode\.3mf$/i.test(name);

/** The shape in a part's file; fails with the reason when it cannot be read. */
export function readPart(name: string, bytes: Uint8Array): Soup {
  const soup = shapeIn(name, bytes);
  if (soup.length === 0) throw new Error("the file holds no shape");
  if (!soup.every(Number.isFinite)) throw new Error("the file is damaged");
  return soup;
}

function shapeIn(name: string, bytes: Uint8Array): Soup {
  const ending = name.split(".").pop()?.toLowerCase() ?? "";
  switch (ending) {
    case "stl":
      return readStl(bytes);
    case "obj":
      return readObj(bytes);
    case "3mf": {
      const { plates } = readProject(bytes);
      return joined(plates.flatMap((plate) => plate.objects.map((object) => object.soup)));
    }
    default:
      throw new Error(`quarn cannot read ${ending.toUpperCase() || "such"} files here`);
  }
}

/** The part files inside a zip, by their paths in it. */
export function partsInZip(bytes: Uint8Array): Map<string, Uint8Array> {
  return unpack(bytes, (name) => isPart(name) && !/(^|\/)(\.|__MACOSX\/)/.test(name));
}
