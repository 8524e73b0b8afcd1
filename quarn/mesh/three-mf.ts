import { moveOf, standing, UNMOVED } from "./moves";
import { joined, type Matrix, type Soup, type Spot, type Turn, trianglesIn } from "./soup";
import { type Mesh, type Model, type Placed, readModel } from "./three-mf-model";
import {
  type Held,
  type ModelSettings,
  readModelSettings,
  type Settings,
} from "./three-mf-settings";
import { checkTriangles, Unreadable } from "./unreadable";
import { unpack } from "./zip";

/** A shape inside an object that is not printed itself, such as a "modifier_part". */
type ProjectVolume = { kind: string; name: string; soup: Soup; settings: Settings };

export type ProjectObject = {
  name: string;
  /** In its own frame, as are the volumes in it. */
  soup: Soup;
  /** From 1: which of the project's filaments it is printed in. */
  filament: number;
  settings: Settings;
  volumes: ProjectVolume[];
  /** Triangles that are to have support, and those that are to have none. */
  paint: { triangles: number[]; blocked: number[] };
  /** Triangles that are painted in pieces, of which nothing is told. */
  pieces: number;
};

/** An object as it stands in the project; those that are alike share it. */
type ProjectCopy = {
  object: ProjectObject;
  matrix: Matrix;
  rotation?: Turn;
  yawDegrees: Spot["yawDegrees"];
};

type ProjectPlate = { name: string; copies: ProjectCopy[] };

/** A slicer's project: its objects on their plates. */
export type Project = {
  plates: ProjectPlate[];
  /** For the whole project; a list has a value for each filament. */
  settings: Record<string, string | string[]>;
};

/** Nobody looks through more of them. */
const MOST_COPIES = 5000;

function checkCopies(count: number): void {
  if (count > MOST_COPIES)
    throw new Unreadable(`it holds more than ${MOST_COPIES.toLocaleString("en")} parts`);
}

/** How a triangle is painted that is so as a whole. */
const SUPPORTED = "4";
const BLOCKED = "8";

export function readProject(bytes: Uint8Array): Project {
  const files = unpack(bytes, (name) =>
    /\.model$|Metadata\/(model|project)_settings\.config$/i.test(name),
  );
  const main = [...files.keys()].find((name) => /^\/?3D\/[^/]+\.model$/i.test(name));
  if (!main) throw new Unreadable("the file holds no model");
  const shapes = new Shapes(files);
  const told = files.get("Metadata/model_settings.config");
  const about = readModelSettings(told ?? new Uint8Array());
  const { items } = shapes.modelAt(main);
  checkCopies(items.length);

  const objects = new Map<string, ProjectObject>();
  const copies = new Map<string, ProjectCopy[]>();
  for (const item of items) {
    const { scale, ...move } = moveOf(item.matrix);
    const key = `${item.path} ${item.id} ${scale}`;
    const object = objects.get(key) ?? objectOf(item, scale, shapes, about);
    object.name ||= `Part ${objects.size + 1}`;
    objects.set(key, object);
    const alike = copies.get(item.id) ?? [];
    copies.set(item.id, alike);
    alike.push({ object, ...move });
  }
  const isSolid = ({ object }: ProjectCopy) => object.soup.length > 0;
  const all = [...copies.values()].flat().filter(isSolid);
  if (all.length === 0) throw new Unreadable("the file holds no parts");
  const copiesIn = ({ id, copy }: Held) =>
    copy === undefined ? (copies.get(id) ?? []) : (copies.get(id)?.slice(copy, copy + 1) ?? []);
  const plates = about.plates
    .map(({ name, holds }) => ({ name, copies: holds.flatMap(copiesIn).filter(isSolid) }))
    .filter((plate) => plate.copies.length > 0);
  checkCopies(plates.reduce((sum, plate) => sum + plate.copies.length, 0));
  return {
    plates: plates.length > 0 ? plates : [{ name: "", copies: all }],
    settings: settingsIn(files.get("Metadata/project_settings.config")),
  };
}

/** All that a project holds, where it stands. */
export const wholeOf = ({ plates }: Project): Soup =>
  together(
    plates.flatMap(({ copies }) =>
      copies.map(({ object: { soup }, matrix }) => ({ mesh: { soup, paint: [] }, matrix })),
    ),
  ).soup;

/** Without them, the parts are still worth having. */
export function settingsIn(file: Uint8Array | undefined): Project["settings"] {
  try {
    const told = Object.entries(JSON.parse(new TextDecoder().decode(file)));
    return Object.fromEntries(
      told.map(([key, value]) => [key, Array.isArray(value) ? value.map(String) : String(value)]),
    );
  } catch {
    return {};
  }
}

function objectOf(
  item: Placed,
  scale: Matrix,
  shapes: Shapes,
  { objects, parts }: ModelSettings,
): ProjectObject {
  const { name = "", settings = {} } = objects.get(item.id) ?? {};
  const own = shapes.modelAt(item.path).objects.get(item.id);
  const solid: Lying[] = own?.mesh ? [{ mesh: own.mesh, matrix: UNMOVED }] : [];
  const volumes: ProjectVolume[] = [];
  for (const part of own?.parts ?? []) {
    const about = parts.get(`${item.id} ${part.id}`);
    const lying = shapes.lying(part);
    if (!about?.kind || about.kind === "normal_part") solid.push(lying);
    else volumes.push({ ...about, soup: standing(together([lying]).soup, scale) });
  }
  const { soup, paint } = together(solid);
  const painted = (as: string) => paint.flatMap((one, triangle) => (one === as ? triangle : []));
  return {
    name: name || own?.name || "",
    soup: standing(soup, scale),
    filament: Number(settings.extruder) || 1,
    settings,
    volumes,
    paint: { triangles: painted(SUPPORTED), blocked: painted(BLOCKED) },
    pieces: paint.filter((one) => one.length > 1).length,
  };
}

type Lying = { mesh: Mesh; matrix: Matrix };

/** The shapes in a project's model files, each put together once however often it is used. */
class Shapes {
  readonly #files: Map<string, Uint8Array>;
  readonly #models = new Map<string, Model>();
  /** None while an object is put together. */
  readonly #meshes = new Map<string, Mesh | undefined>();

  constructor(files: Map<string, Uint8Array>) {
    this.#files = files;
  }

  modelAt(path: string): Model {
    const name = path.replace(/^\//, "");
    let model = this.#models.get(name);
    if (!model) {
      const file = this.#files.get(name) ?? this.#files.get(`/${name}`);
      if (!file) throw new Unreadable("a part of the model is missing");
      model = readModel(file, name);
      this.#models.set(name, model);
    }
    return model;
  }

  lying({ path, id, matrix }: Placed): Lying {
    const key = `${path} ${id}`;
    let mesh = this.#meshes.get(key);
    if (!mesh) {
      if (this.#meshes.has(key)) throw new Unreadable("the model's parts hold one another");
      this.#meshes.set(key, undefined);
      const { mesh: own, parts = [] } = this.modelAt(path).objects.get(id) ?? {};
      const inner = parts.map((part) => this.lying(part));
      mesh = together(own ? [{ mesh: own, matrix: UNMOVED }, ...inner] : inner);
      this.#meshes.set(key, mesh);
    }
    return { mesh, matrix };
  }
}

function together(all: readonly Lying[]): Mesh {
  checkTriangles(all.reduce((sum, { mesh }) => sum + trianglesIn(mesh.soup), 0));
  return {
    soup: joined(all.map(({ mesh, matrix }) => standing(mesh.soup, matrix))),
    paint: all.flatMap(({ mesh }) => mesh.paint),
  };
}
