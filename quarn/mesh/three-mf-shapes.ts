/*
 * Flattens objects that are built from other objects into single meshes. A placement goes to
 * lying, which has modelAt read the model file on first use, resolves the object's parts by
 * calling itself, and hands the lot to together. Both caches live as long as their Shapes, and the
 * matrix of the placement asked for stays out of them.
 */
import { standing, UNMOVED } from "./moves";
import { joined, type Matrix, trianglesIn } from "./soup";
import { type Mesh, type Model, type Placed, readModel } from "./three-mf-model";
import { checkTriangles, Unreadable } from "./unreadable";

export type Lying = { mesh: Mesh; matrix: Matrix };

/** The shapes in a project's model files, each put together once however often it is used. */
export class Shapes {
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
      // A key without a mesh was set further up this same chain of calls: A holding B holding A
      // ends here instead of recursing for ever.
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

export function together(all: readonly Lying[]): Mesh {
  // Counted before joined runs. Soup and paint keep the same order, so paint[i] belongs to
  // triangle i.
  checkTriangles(all.reduce((sum, { mesh }) => sum + trianglesIn(mesh.soup), 0));
  return {
    soup: joined(all.map(({ mesh, matrix }) => standing(mesh.soup, matrix))),
    paint: all.flatMap(({ mesh }) => mesh.paint),
  };
}
