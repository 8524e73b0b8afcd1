import { readXml } from "./xml";

/** What a project has change on the way up, in words. */
export interface Changes {
  /** By the plate's number. */
  plates: Map<number, Set<string>>;
  /** By the object's number, in the order in which they are told of. */
  objects: Map<number, Set<string>>;
}

const PAUSE = "1";

export function readChanges(files: ReadonlyMap<string, Uint8Array>): Changes {
  const changes: Changes = { plates: new Map(), objects: new Map() };
  const add = (to: Map<number, Set<string>>, number: number, what: string) =>
    to.set(number, (to.get(number) ?? new Set()).add(what));
  const none = new Uint8Array();

  let plate = 1;
  readXml(files.get("Metadata/custom_gcode_per_layer.xml") ?? none, {
    opened({ name, attribute }) {
      if (name === "plate_info") plate = Number(attribute("id"));
      const isPause = attribute("type") === PAUSE;
      if (name === "layer")
        add(changes.plates, plate, isPause ? "pauses at a layer" : "changes at a layer");
    },
  });
  let object = 0;
  readXml(files.get("Metadata/layer_config_ranges.xml") ?? none, {
    opened({ name, attribute }) {
      if (name === "object") object = Number(attribute("id"));
      if (name === "range") add(changes.objects, object, "height ranges");
    },
  });
  const profiles = new TextDecoder().decode(files.get("Metadata/layer_heights_profile.txt"));
  for (const [, id] of profiles.matchAll(/^object_id=(\d+)\|/gm))
    add(changes.objects, Number(id), "varying layer heights");
  return changes;
}
