import { readXml } from "./xml";

export type Settings = Record<string, string>;

/** Those of a whole project; a list has a value for each filament. */
export type ProjectSettings = Record<string, string | string[]>;

export type Told = {
  name: string;
  /** From 1: which of the project's filaments it is printed in; 0 = that of what it is in. */
  filament: number;
  settings: Settings;
};

/** Where a part came from is told among its settings. */
const ORIGIN = /^(matrix$|source_)/;

/** What a plate can have of its own; all else is about its pictures and its place. */
const PLATE_SETTINGS = ["bed_type", "print_sequence", "spiral_mode"];

/** What a project says of its objects, of the parts in them, and of its plates. */
export type ModelSettings = {
  objects: Map<string, Told>;
  /** By the object's id and the part's. `kind` is as in "modifier_part". */
  parts: Map<string, Told & { kind: string }>;
  plates: { name: string; holds: Held[]; settings: Settings }[];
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
    const { name = "", extruder, ...told } = data.get(tag) ?? {};
    const settings = Object.entries(told).filter(([key]) => !ORIGIN.test(key));
    return { name, filament: Number(extruder) || 0, settings: Object.fromEntries(settings) };
  };
  readXml(bytes, {
    opened({ name, around, attribute }) {
      if (name === "metadata") {
        const of = data.get(around.at(-1) ?? "");
        const key = attribute("key");
        if (of && key) of[key] ??= attribute("value") ?? "";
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
        const about = data.get(name) ?? {};
        const own = PLATE_SETTINGS.filter((key) => key in about);
        const settings = Object.fromEntries(own.map((key) => [key, about[key] ?? ""]));
        told.plates.push({ name: about.plater_name ?? "", holds, settings });
        holds = [];
      }
      if (name === "config") data = new Map();
    },
  });
  return told;
}

/** Without them, the parts are still worth having. */
export function readProjectSettings(file: Uint8Array | undefined): ProjectSettings {
  try {
    const told = Object.entries(JSON.parse(new TextDecoder().decode(file)));
    return Object.fromEntries(
      told.map(([key, value]) => [key, Array.isArray(value) ? value.map(String) : String(value)]),
    );
  } catch {
    return {};
  }
}

export const listOf = (value: string | string[] | undefined) => [value ?? []].flat();
