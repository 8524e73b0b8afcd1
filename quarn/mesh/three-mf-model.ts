import { UNMOVED } from "./moves";
import type { Matrix, Soup } from "./soup";
import { type Paint, paintOn } from "./three-mf-paint";
import { readXml, type Tag } from "./xml";

export type Mesh = {
  soup: Soup;
  /** Of each triangle. */
  paint: Paint[];
};

/** An object put somewhere: into another one, or onto a plate. */
export type Placed = { id: string; path: string; matrix: Matrix };

type ModelObject = { name: string; mesh?: Mesh; parts: Placed[] };

/** What one of the model files in a project holds. */
export type Model = {
  objects: Map<string, ModelObject>;
  /** Those that are not `printable` are there only to be looked at. */
  items: (Placed & { printable: boolean })[];
};

const MM: Record<string, number> = {
  micron: 0.001,
  millimeter: 1,
  centimeter: 10,
  inch: 25.4,
  foot: 304.8,
  meter: 1000,
};

export function readModel(bytes: Uint8Array, path: string): Model {
  const model: Model = { objects: new Map(), items: [] };
  let scale = 1;
  let object: ModelObject = { name: "", parts: [] };
  let points: number[] = [];
  let corners: number[] = [];
  let paint: Paint[] = [];
  const placed = ({ attribute }: Tag): Placed => ({
    id: attribute("objectid") ?? "",
    path: attribute("path") ?? path,
    matrix: matrixOf(attribute("transform"), scale),
  });

  const opened = (tag: Tag) => {
    const { name, around, attribute } = tag;
    // Extensions have vertices and triangles of their own, which are not in a mesh.
    const isInMesh = around.at(-2) === "mesh";
    if (name === "vertex" && isInMesh) {
      for (const axis of ["x", "y", "z"]) points.push(Number(attribute(axis)) * scale);
    } else if (name === "triangle" && isInMesh) {
      for (const corner of ["v1", "v2", "v3"]) {
        const at = Number(attribute(corner)) * 3;
        corners.push(points[at] ?? NaN, points[at + 1] ?? NaN, points[at + 2] ?? NaN);
      }
      paint.push(paintOn(tag));
    } else if (name === "component") {
      object.parts.push(placed(tag));
    } else if (name === "item" && around.at(-1) === "build") {
      model.items.push({ ...placed(tag), printable: attribute("printable") !== "0" });
    } else if (name === "object") {
      object = { name: attribute("name") ?? "", parts: [] };
      model.objects.set(attribute("id") ?? "", object);
    } else if (name === "model") {
      scale = MM[attribute("unit") ?? ""] ?? 1;
    }
  };
  const closed = (name: string) => {
    if (name !== "mesh") return;
    if (corners.length > 0) object.mesh = { soup: new Float32Array(corners), paint };
    points = [];
    corners = [];
    paint = [];
  };
  readXml(bytes, { opened, closed });
  return model;
}

/** The file gives the columns one after another and the move last; here the rows are wanted. */
function matrixOf(text: string | undefined, scale: number): Matrix {
  const m = (text ?? "").trim().split(/\s+/).map(Number);
  if (m.length !== 12 || !m.every(Number.isFinite)) return UNMOVED;
  return [0, 1, 2].flatMap((row) => [
    m[row] as number,
    m[row + 3] as number,
    m[row + 6] as number,
    (m[row + 9] as number) * scale,
  ]);
}
