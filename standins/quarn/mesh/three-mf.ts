import { joined, type Soup, transformed } from "./soup";
import { unpack } from "./zip";

export type ProjectObject = { name: string; soup: Soup };
export type ProjectPlate = { name: string; objects: ProjectObject[] };

/** A slicer's project: its objects on their plates, each in the place the project gives it. */
export type Project = { plates: ProjectPlate[] };

type Model = { meshes: Map<string, Soup>; parts: Map<string, Placed[]>; items: Placed[] };
type Placed = { id: string; path: string; matrix: number[] };

const MM: Record<string, number> = {
  micron: 0.001,
  millimeter: 1,
  centimeter: 10,
  inch: 25.4,
  foot: 304.8,
  meter: 1000,
};

const NEST = 8;

export function readProject(bytes: Uint8Array): Project {
  const files = unpack(bytes, (name) => /\.model$|Metadata\/model_settings\.config$/i.test(name));
  const models = new Map<string, Model>();
  const main = [...files.keys()].find((name) => /^\/?3D\/[^/]+\.model$/i.test(name));
  if (!main) throw new Error("the file holds no model");
  const modelAt = (path: string): Model => {
    const name = path.replace(/^\//, "");
    let model = models.get(name);
    if (!model) {
      const file = files.get(name) ?? files.get(`/${name}`);
      if (!file) throw new Error("a part of the model is missing");
      model = readModel(new TextDecoder().decode(file), name);
      models.set(name, model);
    }
    return model;
  };

  const soupOf = ({ id, path, matrix }: Placed, depth = 0): Soup => {
    if (depth > NEST) throw new Error("the model's parts hold one another");
    const model = modelAt(path);
    const own = model.meshes.get(id);
    const inner = (model.parts.get(id) ?? []).map((part) => soupOf(part, depth + 1));
    return transformed(joined(own ? [own, ...inner] : inner), matrix);
  };

  const settings = files.get("Metadata/model_settings.config");
  const { names, plates } = readPlates(settings ? new TextDecoder().decode(settings) : "");
  const objects = modelAt(main).items.map((item, index) => ({
    id: item.id,
    name: names.get(item.id) || `Part ${index + 1}`,
    soup: soupOf(item),
  }));
  const solid = objects.filter((object) => object.soup.length > 0);
  if (solid.length === 0) throw new Error("the file holds no parts");
  const onPlates = plates
    .map(({ name, ids }) => ({ name, objects: solid.filter((object) => ids.includes(object.id)) }))
    .filter((plate) => plate.objects.length > 0);
  return { plates: onPlates.length > 0 ? onPlates : [{ name: "", objects: solid }] };
}

function readModel(text: string, path: string): Model {
  const model: Model = { meshes: new Map(), parts: new Map(), items: [] };
  const scale = MM[attribute(text.match(/<model\b[^>]*>/)?.[0] ?? "", "unit") ?? ""] ?? 1;
  for (const [, head = "", body = ""] of text.matchAll(/<object\b([^>]*)>([\s\S]*?)<\/object>/g)) {
    const id = attribute(head, "id") ?? "";
    const points: number[] = [];
    for (const [tag] of body.matchAll(/<vertex\b[^>]*>/g)) {
      for (const axis of ["x", "y", "z"]) points.push(Number(attribute(tag, axis)) * scale);
    }
    const corners: number[] = [];
    for (const [tag] of body.matchAll(/<triangle\b[^>]*>/g)) {
      for (const corner of ["v1", "v2", "v3"]) {
        const at = Number(attribute(tag, corner)) * 3;
        corners.push(points[at] ?? NaN, points[at + 1] ?? NaN, points[at + 2] ?? NaN);
      }
    }
    if (corners.length > 0) model.meshes.set(id, new Float32Array(corners));
    const parts = placedIn(body, "component", path, scale);
    if (parts.length > 0) model.parts.set(id, parts);
  }
  const build = text.match(/<build\b[^>]*>([\s\S]*?)<\/build>/)?.[1] ?? "";
  model.items = placedIn(build, "item", path, scale);
  return model;
}

function placedIn(text: string, tag: string, path: string, scale: number): Placed[] {
  return [...text.matchAll(new RegExp(`<${tag}\\b[^>]*>`, "g"))].map(([found]) => ({
    id: attribute(found, "objectid") ?? "",
    path: attribute(found, "path") ?? path,
    matrix: matrixOf(attribute(found, "transform"), scale),
  }));
}

/** The file gives the columns one after another and the move last; here the rows are wanted. */
function matrixOf(text: string | undefined, scale: number): number[] {
  const m = (text ?? "").trim().split(/\s+/).map(Number);
  if (m.length !== 12 || !m.every(Number.isFinite)) return [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0];
  return [0, 1, 2].flatMap((row) => [
    m[row] as number,
    m[row + 3] as number,
    m[row + 6] as number,
    (m[row + 9] as number) * scale,
  ]);
}

function readPlates(text: string) {
  const names = new Map<string, string>();
  for (const [, head = "", body = ""] of text.matchAll(/<object\b([^>]*)>([\s\S]*?)<\/object>/g)) {
    // The object's own words come before those of the parts inside it.
    names.set(attribute(head, "id") ?? "", metadataIn(body.split("<part")[0] ?? "", "name"));
  }
  const plates = [...text.matchAll(/<plate>([\s\S]*?)<\/plate>/g)].map(([, body = ""]) => ({
    name: metadataIn(body, "plater_name"),
    ids: [...body.matchAll(/<model_instance>([\s\S]*?)<\/model_instance>/g)].map(([, one = ""]) =>
      metadataIn(one, "object_id"),
    ),
  }));
  return { names, plates };
}

function metadataIn(text: string, key: string): string {
  const tag = [...text.matchAll(/<metadata\b[^>]*>/g)].find(([it]) => attribute(it, "key") === key);
  return (tag && attribute(tag[0], "value")) ?? "";
}

const ENTITIES: Record<string, string> = { lt: "<", gt: ">", amp: "&", quot: '"', apos: "'" };

const patterns = new Map<string, RegExp>();

function attribute(tag: string, name: string): string | undefined {
  let pattern = patterns.get(name);
  if (!pattern) {
    pattern = new RegExp(`[\\s:]${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`);
    patterns.set(name, pattern);
  }
  const found = pattern.exec(tag);
  const value = found?.[1] ?? found?.[2];
  return value?.replace(/&(#x[\da-f]+|#\d+|\w+);/gi, (whole, word: string) => {
    if (word[0] !== "#") return ENTITIES[word] ?? whole;
    const code = word[1] === "x" ? Number.parseInt(word.slice(2), 16) : Number(word.slice(1));
    return code <= 0x10ffff ? String.fromCodePoint(code) : whole;
  });
}
