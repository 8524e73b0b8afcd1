import { readXml } from "./xml";

export type Settings = Record<string, string>;

type Told = { name: string; settings: Settings };

/** What a project says of its objects, of the parts in them, and of its plates. */
export type ModelSettings = {
  objects: Map<string, Told>;
  /** By the object's id and the part's. `kind` is as in "modifier_part". */
  parts: Map<string, Told & { kind: string }>;
  plates: { name: string; holds: Held[] }[];
};

/** An object on a plate: which of its copies in the order they are built, or all of them. */
export type Held = { id: string; copy: number | undefined };

export function readModelSettings(bytes: Uint8Array): ModelSettings {
  const told: ModelSettings = { objects: new Map(), parts: new Map(), plates: [] };
  /** What is told of each tag that is open now. */
  let data = new Map<string, Settings>();
  let objectId = "";
  let partId = "";
  let kind = "";
  let holds: Held[] = [];
  const named = (tag: string): Told => {
    const { name = "", ...settings } = data.get(tag) ?? {};
    return { name, settings };
  };
  readXml(bytes, {
    opened({ name, around, attribute }) {
      if (name === "metadata") {
        const of = data.get(around.at(-1) ?? "");
        if (of) of[attribute("key") ?? ""] ??= attribute("value") ?? "";
        return;
      }
      data.set(name, {});
      if (name === "object") objectId = attribute("id") ?? "";
      if (name === "part") {
        partId = attribute("id") ?? "";
        kind = attribute("subtype") ?? "";
      }
    },
    closed(name) {
      if (name === "object") told.objects.set(objectId, named(name));
      if (name === "part") told.parts.set(`${objectId} ${partId}`, { ...named(name), kind });
      if (name === "model_instance") {
        const { object_id: id = "", instance_id: copy } = data.get(name) ?? {};
        holds.push({ id, copy: copy === undefined ? undefined : Number(copy) });
      }
      if (name === "plate") {
        told.plates.push({ name: data.get(name)?.plater_name ?? "", holds });
        holds = [];
      }
      if (name === "config") data = new Map();
    },
  });
  return told;
}
