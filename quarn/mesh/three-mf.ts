/*
 * Reads a packed slicer project into plates of placed copies. readProject unpacks the files it
 * wants, builds one object for each distinct path, id and scale, groups the copies by object id,
 * and deals them out to the plates that the settings tell of. If those plates hold nothing, one
 * plate takes all copies. printed then drops plates without anything to print and puts what was
 * left out into words. wholeOf joins the copies that remain on the plates into one soup.
 */
import { moveOf } from "./moves";
import type { Matrix, Soup, Spot, Turn } from "./soup";
import { readChanges } from "./three-mf-heights";
import { objectOf, type ProjectObject } from "./three-mf-object";
import {
  type Held,
  type ProjectSettings,
  readModelSettings,
  readProjectSettings,
  type Settings,
} from "./three-mf-settings";
import { Shapes, together } from "./three-mf-shapes";
import { Unreadable } from "./unreadable";
import { unpack } from "./zip";

/** An object as it stands in the project; those that are alike share it. */
type ProjectCopy = {
  object: ProjectObject;
  matrix: Matrix;
  rotation?: Turn;
  yawDegrees: Spot["yawDegrees"];
  printable: boolean;
};

export type ProjectPlate = {
  /** From 1. Those on which nothing is printed are left out. */
  number: number;
  name: string;
  copies: ProjectCopy[];
  settings: Settings;
  /** What else it has and no bed here can have, in words. */
  lost: string[];
};

/** A slicer's project: its objects on their plates. */
export type Project = {
  plates: ProjectPlate[];
  settings: ProjectSettings;
};

/** Nobody looks through more of them. */
const MOST_COPIES = 5000;

function checkCopies(count: number): void {
  if (count > MOST_COPIES)
    throw new Unreadable(`it holds more than ${MOST_COPIES.toLocaleString("en")} parts`);
}

const WANTED =
  /\.model$|Metadata\/((model|project)_settings\.config|(custom_gcode_per_layer|layer_config_ranges)\.xml|layer_heights_profile\.txt)$/i;

export function readProject(bytes: Uint8Array): Project {
  const files = unpack(bytes, (name) => WANTED.test(name));
  const main = [...files.keys()].find((name) => /^\/?3D\/[^/]+\.model$/i.test(name));
  if (!main) throw new Unreadable("the file holds no model");
  const shapes = new Shapes(files);
  const told = files.get("Metadata/model_settings.config");
  const about = readModelSettings(told ?? new Uint8Array());
  const { items } = shapes.modelAt(main);
  checkCopies(items.length);

  const changes = readChanges(files);
  const order = [...about.objects.keys()];

  const objects = new Map<string, ProjectObject>();
  const copies = new Map<string, ProjectCopy[]>();
  for (const { printable, ...item } of items) {
    const { scale, ...move } = moveOf(item.matrix);
    // The scale is part of the key because it is worked into the object's soup, while the rest of
    // the move stays with the copy. One id at two sizes makes two objects; at one size in two
    // spots it makes one.
    const key = `${item.path} ${item.id} ${scale}`;
    let object = objects.get(key);
    if (!object) {
      object = objectOf(item, scale, shapes, about, `Part ${objects.size + 1}`);
      // Height changes go by an object's position among the settings, from 1: the third id there
      // looks up 3.
      for (const change of changes.objects.get(order.indexOf(item.id) + 1) ?? [])
        object.lost.push(`${change} on ${object.name}`);
      objects.set(key, object);
    }
    // Grouped by id alone, with empty and unprintable copies kept in, since a plate picks a copy
    // by its place in this list.
    const alike = copies.get(item.id) ?? [];
    copies.set(item.id, alike);
    alike.push({ object, ...move, printable });
  }
  const isSolid = ({ object }: ProjectCopy) => object.soup.length > 0;
  const all = [...copies.values()].flat().filter(isSolid);
  if (all.length === 0) throw new Unreadable("the file holds no parts");
  // Copy 1 takes slice(1, 2), the second one built; a number past the end gives nothing, and no
  // number gives the whole list.
  const copiesIn = ({ id, copy }: Held) =>
    copy === undefined ? (copies.get(id) ?? []) : (copies.get(id)?.slice(copy, copy + 1) ?? []);
  const changesOn = (plate: number) => [...(changes.plates.get(plate) ?? [])];
  // Numbered before printed drops any, so plate 3 stays 3 when plate 2 is left out.
  const plates = about.plates.map(({ holds, ...plate }, i) => ({
    ...{ ...plate, number: i + 1, copies: holds.flatMap(copiesIn).filter(isSolid) },
    lost: changesOn(i + 1),
  }));
  // Counted again, as plates can name the same copies repeatedly: two entries without a copy
  // number, for an object built 3000 times, make 6000.
  const count = plates.reduce((sum, plate) => sum + plate.copies.length, 0);
  checkCopies(count);
  const alone = { number: 1, name: "", copies: all, settings: {}, lost: changesOn(1) };
  return {
    plates: printed(count > 0 ? plates : [alone], all),
    settings: readProjectSettings(files.get("Metadata/project_settings.config")),
  };
}

/** The plates with only what the slicer was to print. The rest is told of where it lay, or on the first. */
function printed(plates: readonly ProjectPlate[], all: readonly ProjectCopy[]): ProjectPlate[] {
  const isPrinted = ({ printable }: ProjectCopy) => printable;
  const full = plates.filter(({ copies }) => copies.some(isPrinted));
  if (full.length === 0) throw new Unreadable("none of its parts is to be printed");
  const placed = new Set(full.flatMap(({ copies }) => copies));
  // Compared by identity: copies on dropped plates, or on none at all, end up here, and the first
  // remaining plate tells of them.
  const others = all.filter((copy) => !placed.has(copy));
  return full.map((plate, i) => {
    const { copies, lost } = plate;
    const idle = [...copies.filter((copy) => !isPrinted(copy)), ...(i === 0 ? others : [])];
    const names = idle.map(({ object }) => object.name);
    // Other copies of the same part may be printed.
    const count = (name: string) => names.filter((one) => one === name).length;
    const words = Array.from(new Set(names), (it) => `${count(it)} × ${it}, not to be printed`);
    return { ...plate, copies: copies.filter(isPrinted), lost: [...lost, ...words] };
  });
}

/** All that a project holds, where it stands. */
export const wholeOf = ({ plates }: Project): Soup =>
  together(
    plates.flatMap(({ copies }) =>
      copies.map(({ object: { soup }, matrix }) => ({ mesh: { soup, paint: [] }, matrix })),
    ),
  ).soup;
