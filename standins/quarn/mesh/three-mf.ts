/*
 * Reads a 3MF project out of its zip: the geometry from the model files, and names, kinds,
 * settings and plates from the configuration beside them. Each item of the main model's build
 * becomes an object, with its components fetched recursively, perhaps from other model files, and
 * moved into place by their matrices. What the configuration says is then matched to these objects
 * by id. Model files are parsed when first asked for and kept for the rest of the call.
 */
import { joined, type Matrix, type Soup, transformed } from "./soup";
import { attribute } from "./xml";
import { unpack } from "./zip";

export type Settings = Record<string, string>;

/** A shape inside an object that is not printed itself, such as a "modifier_part". */
type ProjectVolume = { kind: string; name: string; soup: Soup; settings: Settings };

export type ProjectObject = {
  name: string;
  soup: Soup;
  /** From 1: which of the project's filaments it is printed in. */
  filament: number;
  /**
   * Values as the file writes them, by metadata key; `name` has been taken out.
   */
  settings: Settings;
  /**
   * Moved by the item's matrix already, so they lie in the same space as `soup`.
   */
  volumes: ProjectVolume[];
  /** Triangles that are to have support, and those that are to have none. */
  paint: { triangles: number[]; blocked: number[] };
  /** Triangles that are painted in pieces, of which nothing is told. */
  pieces: number;
};

export type ProjectPlate = { name: string; objects: ProjectObject[] };

/** A slicer's project: its objects on their plates, each in the place the project gives it. */
export type Project = {
  plates: ProjectPlate[];
  /** For the whole project; a list has a value for each filament. */
  settings: Record<string, string | string[]>;
};

/**
 * `paint` has one entry per triangle of `soup`, in the same order, and "" for an unpainted one.
 * Whatever joins soups must join their paint in the same order.
 */
type Mesh = { soup: Soup; paint: string[] };
/**
 * An id can be in both `meshes` and `parts`, when an object has triangles of its own and
 * components too. `items` are what the build places.
 */
type Model = { meshes: Map<string, Mesh>; parts: Map<string, Placed[]>; items: Placed[] };
/**
 * `id` is looked up in the model file at `path`, so the two belong together.
 */
type Placed = { id: string; path: string; matrix: Matrix };
type Told = { name: string; settings: Settings };

const MM: Record<string, number> = {
  micron: 0.001,
  millimeter: 1,
  centimeter: 10,
  inch: 25.4,
  foot: 304.8,
  meter: 1000,
};

/**
 * Depths 0 to 8 pass and 9 fails, which ends the recursion when components refer to one another in
 * a ring.
 */
const NEST = 8;

/** How a triangle is painted that is so as a whole. */
const SUPPORTED = "4";
const BLOCKED = "8";

/**
 * Three rows of four, with the move in the last column.
 */
const UNTURNED: Matrix = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0];

export function readProject(bytes: Uint8Array): Project {
  const files = unpack(bytes, (name) =>
    /\.model$|Metadata\/(model|project)_settings\.config$/i.test(name),
  );
  const models = new Map<string, Model>();
  // The main model lies directly in 3D/; one in a folder below it, such as 3D/Objects/a.model,
  // does not match.
  const main = [...files.keys()].find((name) => /^\/?3D\/[^/]+\.model$/i.test(name));
  if (!main) throw new Error("the file holds no model");
  // A leading slash makes no difference: "/3D/a.model" and "3D/a.model" share one parsed model.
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

  // Gathers an object's own triangles, then those of its components, and applies the matrix last,
  // so inner placements take effect before outer ones. An id that the model does not know gives an
  // empty mesh.
  const meshOf = ({ id, path, matrix }: Placed, depth = 0): Mesh => {
    if (depth > NEST) throw new Error("the model's parts hold one another");
    const model = modelAt(path);
    const own = model.meshes.get(id);
    const inner = (model.parts.get(id) ?? []).map((part) => meshOf(part, depth + 1));
    const all = own ? [own, ...inner] : inner;
    return {
      soup: transformed(joined(all.map(({ soup }) => soup)), matrix),
      paint: all.flatMap(({ paint }) => paint),
    };
  };

  const textOf = (name: string) => {
    const file = files.get(`Metadata/${name}`);
    return file ? new TextDecoder().decode(file) : "";
  };
  const { objects: told, parts: toldParts, plates } = readTold(textOf("model_settings.config"));

  // Items do not go through `meshOf` themselves, because their direct components must first be
  // sorted into printed solids and other volumes. The item's matrix is therefore applied here, to
  // both.
  const objects = modelAt(main).items.map((item, index) => {
    const { name = "", settings = {} } = told.get(item.id) ?? {};
    const solid: Mesh[] = [];
    const volumes: ProjectVolume[] = [];
    const own = modelAt(item.path).meshes.get(item.id);
    if (own) solid.push(own);
    for (const part of modelAt(item.path).parts.get(item.id) ?? []) {
      const about = toldParts.get(`${item.id} ${part.id}`);
      const mesh = meshOf(part);
      // A component of which no kind is told counts as printed.
      if (!about?.kind || about.kind === "normal_part") solid.push(mesh);
      else volumes.push({ ...about, soup: transformed(mesh.soup, item.matrix) });
    }
    const paint = solid.flatMap((mesh) => mesh.paint);
    // The index counts over the joined solids: paint of "", "4", "8", "4" gives 1 and 3 as
    // supported and 2 as blocked.
    const painted = (as: string) => paint.flatMap((one, triangle) => (one === as ? triangle : []));
    return {
      id: item.id,
      name: name || `Part ${index + 1}`,
      soup: transformed(joined(solid.map(({ soup }) => soup)), item.matrix),
      filament: Number(settings.extruder) || 1,
      settings,
      volumes,
      paint: { triangles: painted(SUPPORTED), blocked: painted(BLOCKED) },
      pieces: paint.filter((one) => one.length > 1).length,
    };
  });
  // An item made of nothing but other volumes has an empty soup and is dropped here.
  const solid = objects.filter((object) => object.soup.length > 0);
  if (solid.length === 0) throw new Error("the file holds no parts");
  // Plates without objects fall away; if none is left, the objects share one nameless plate.
  const onPlates = plates
    .map(({ name, ids }) => ({ name, objects: solid.filter((object) => ids.includes(object.id)) }))
    .filter((plate) => plate.objects.length > 0);
  return {
    plates: onPlates.length > 0 ? onPlates : [{ name: "", objects: solid }],
    settings: settingsIn(textOf("project_settings.config")),
  };
}

/** Without them, the parts are still worth having. */
function settingsIn(text: string): Project["settings"] {
  try {
    // A missing file arrives as "", which does not parse either and so ends as no settings.
    return JSON.parse(text);
  } catch {
    return {};
  }
}

function readModel(text: string, path: string): Model {
  const model: Model = { meshes: new Map(), parts: new Map(), items: [] };
  // A unit that is missing or unknown counts as millimetres.
  const scale = MM[attribute(text.match(/<model\b[^>]*>/)?.[0] ?? "", "unit") ?? ""] ?? 1;
  for (const [, head = "", body = ""] of text.matchAll(/<object\b([^>]*)>([\s\S]*?)<\/object>/g)) {
    const id = attribute(head, "id") ?? "";
    // Three numbers per vertex in one flat list, already in mm.
    const points: number[] = [];
    for (const [tag] of body.matchAll(/<vertex\b[^>]*>/g)) {
      for (const axis of ["x", "y", "z"]) points.push(Number(attribute(tag, axis)) * scale);
    }
    const corners: number[] = [];
    const paint: string[] = [];
    for (const [tag] of body.matchAll(/<triangle\b[^>]*>/g)) {
      for (const corner of ["v1", "v2", "v3"]) {
        // Vertex 2 starts at number 6.
        const at = Number(attribute(tag, corner)) * 3;
        // A corner that names no vertex becomes NaN instead of being left out, which keeps nine
        // numbers per triangle and `paint` in step. `readPart` refuses a soup with such numbers.
        corners.push(points[at] ?? NaN, points[at + 1] ?? NaN, points[at + 2] ?? NaN);
      }
      paint.push(attribute(tag, "paint_supports") ?? "");
    }
    if (corners.length > 0) model.meshes.set(id, { soup: new Float32Array(corners), paint });
    const parts = placedIn(body, "component", path, scale);
    if (parts.length > 0) model.parts.set(id, parts);
  }
  const build = text.match(/<build\b[^>]*>([\s\S]*?)<\/build>/)?.[1] ?? "";
  model.items = placedIn(build, "item", path, scale);
  return model;
}

/**
 * Without a path of its own, a component or item refers to the file it stands in.
 */
function placedIn(text: string, tag: string, path: string, scale: number): Placed[] {
  return [...text.matchAll(new RegExp(`<${tag}\\b[^>]*>`, "g"))].map(([found]) => ({
    id: attribute(found, "objectid") ?? "",
    path: attribute(found, "path") ?? path,
    matrix: matrixOf(attribute(found, "transform"), scale),
  }));
}

/** The file gives the columns one after another and the move last; here the rows are wanted. */
function matrixOf(text: string | undefined, scale: number): Matrix {
  const m = (text ?? "").trim().split(/\s+/).map(Number);
  // No transform, or one that is not twelve finite numbers, leaves the shape where it is.
  if (m.length !== 12 || !m.every(Number.isFinite)) return UNTURNED;
  // Row 0 takes numbers 0, 3, 6 and 9. Just the move is scaled, since the points are in mm
  // already: a move of 2 in a file in inches becomes 50.8.
  return [0, 1, 2].flatMap((row) => [
    m[row] as number,
    m[row + 3] as number,
    m[row + 6] as number,
    (m[row + 9] as number) * scale,
  ]);
}

/** What the project says of its objects, of the parts in them, and of its plates. */
function readTold(text: string) {
  const objects = new Map<string, Told>();
  const parts = new Map<string, Told & { kind: string }>();
  for (const [, head = "", body = ""] of text.matchAll(/<object\b([^>]*)>([\s\S]*?)<\/object>/g)) {
    const id = attribute(head, "id") ?? "";
    // The object's own words come before those of the parts inside it.
    objects.set(id, toldIn(body.split("<part")[0] ?? ""));
    // Keyed by object and part together, such as "5 2", which is how `readProject` asks for them.
    for (const [, tag = "", inner = ""] of body.matchAll(/<part\b([^>]*)>([\s\S]*?)<\/part>/g))
      parts.set(`${id} ${attribute(tag, "id")}`, {
        ...toldIn(inner),
        kind: attribute(tag, "subtype") ?? "",
      });
  }
  const plates = [...text.matchAll(/<plate>([\s\S]*?)<\/plate>/g)].map(([, body = ""]) => ({
    name: metadataIn(body).plater_name ?? "",
    ids: [...body.matchAll(/<model_instance>([\s\S]*?)<\/model_instance>/g)].map(
      ([, one = ""]) => metadataIn(one).object_id ?? "",
    ),
  }));
  return { objects, parts, plates };
}

function toldIn(text: string): Told {
  const { name = "", ...settings } = metadataIn(text);
  return { name, settings };
}

function metadataIn(text: string): Settings {
  const told: Settings = {};
  // When a key comes twice, its first value stays.
  for (const [tag] of text.matchAll(/<metadata\b[^>]*>/g))
    told[attribute(tag, "key") ?? ""] ??= attribute(tag, "value") ?? "";
  return told;
}
