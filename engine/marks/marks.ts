import { boxOf, margin } from "../../geometry/letters";
import type { Mesh } from "../mesh";
import type { Meshes } from "../meshes";
import type { EngineItem, EngineMark, MarkFrame, Operations } from "../records";
import { Refusal } from "../refusal";
import { STRAIGHT } from "../turn";
import { dot, unit, type Vector } from "../vectors";
import { type Cut, cutFor, cutsOf } from "./cuts";
import { type Flat, flatAt } from "./flats";
import { frameOf, type Lying, middleOf, vectorOf } from "./lying";
import { nameOf } from "./reading";
import { byPreference, isOn, meets, type Sheet, sheetAlong, sheetsOf } from "./sheet";

// Heights of capitals, in mm.
const LEAST = 2;
const STEP = 0.25;

/** In mm: so much more than its margin a mark is given, as lengths are rounded on their way. */
const SAFETY = 0.06;
/** It looks better with so much more, if there is room. */
const AIRY = 1.5;

const NO_ROOM =
  "No flat face has room for it at the usual size. Pick a face to have it cut smaller.";

const NO_ROOM_FOR_TEXT = `No flat face has room for it, even ${LEAST} mm high.`;

interface Marked {
  cut: Cut;
  lying?: Lying;
  problem?: string;
}

/** By part: its marks, where they were put by hand or else where there is room. */
export function marks({ items }: Operations["marks"]["asks"], meshes: Meshes) {
  const told = items.map((item) => {
    const { rotation = STRAIGHT } = item;
    const list = marksOn(item, meshes.get(item.mesh)).map(
      ({ cut: { id, lines }, lying, problem }): EngineMark => ({
        id,
        uid: id === "",
        text: lines.join("\n"),
        ...(lying && {
          place: frameOf(lying),
          width: lying.w,
          height: lying.h,
          face: nameOf(lying, rotation),
        }),
        problem,
      }),
    );
    return [item.id, list];
  });
  return { marks: Object.fromEntries(told) };
}

/** The place nearest to a pressed point at which its face has room for a mark. */
export function markOnFace(
  { items, mark, point, normal }: Operations["markOnFace"]["asks"],
  meshes: Meshes,
): { place: MarkFrame } {
  const [item] = items as [EngineItem];
  const mesh = meshes.get(item.mesh);
  const { lines, cap } = cutFor(item, mark);
  const others = cutsOf(item).flatMap((cut) =>
    cut.id !== mark && cut.place ? [lyingAt(cut.place, cut.lines)] : [],
  );
  const way = unit(vectorOf(normal));
  const at = vectorOf(point);
  const sheets = sheetsOf(mesh, flatAt(mesh, way, dot(way, at)), item.rotation ?? STRAIGHT);
  const lying = nearTo(at, sheets, lines, cap, others);
  if (lying) return { place: frameOf(lying) };
  throw new Refusal(`That face has no room for it, even ${LEAST} mm high. Pick a larger flat one.`);
}

function marksOn(item: EngineItem, mesh: Mesh): Marked[] {
  const there: Lying[] = [];
  const marked = new Map<Cut, Marked>();
  const cuts = cutsOf(item);
  const isPut = ({ place }: Cut) => place !== undefined;
  // The others find room around those that a person has put somewhere.
  for (const cut of [...cuts.filter(isPut), ...cuts.filter((cut) => !isPut(cut))]) {
    const one = cut.place
      ? whereItWasPut(cut, cut.place, mesh, there)
      : whereThereIsRoom(cut, item, mesh, there);
    marked.set(cut, one);
    if (one.lying) there.push(one.lying);
  }
  return cuts.map((cut) => marked.get(cut) as Marked);
}

/** There, or as near as its face has room: its words may be others since, or others may lie there. */
function whereItWasPut(cut: Cut, place: MarkFrame, mesh: Mesh, others: Lying[]): Marked {
  const { lines } = cut;
  const put = lyingAt(place, lines);
  const flat = flatAt(mesh, put.normal, dot(put.origin, put.normal));
  const problem = problemOf(mesh, flat, put, others);
  if (!problem) return { cut, lying: put };
  const near = nearTo(middleOf(put), sheetAlong(mesh, flat, put.u), lines, put.capHeight, others);
  return near ? { cut, lying: near } : { cut, lying: put, problem };
}

function whereThereIsRoom(cut: Cut, item: EngineItem, mesh: Mesh, others: Lying[]): Marked {
  const isText = item.marks.textMarks.some(({ id }) => id === cut.id);
  const sizes = isText ? sizesFrom(cut.cap) : [cut.cap];
  const lying = roomFor(cut, sizes, item, mesh, others);
  return { cut, lying, problem: lying ? undefined : isText ? NO_ROOM_FOR_TEXT : NO_ROOM };
}

/** The heights of capitals that a mark is tried with, the largest first. */
function sizesFrom(largest: number): number[] {
  const steps = Math.max(0, Math.ceil((largest - LEAST) / STEP));
  return Array.from({ length: steps + 1 }, (_, i) => Math.max(LEAST, largest - i * STEP));
}

/** The place nearest to a point where one of these sheets has room for some lines, made smaller if need be. */
function nearTo(
  at: Vector,
  sheets: readonly Sheet[],
  lines: string[],
  cap: number,
  others: Lying[],
): Lying | undefined {
  return first(sizesFrom(cap), (capHeight) => {
    const size = { ...boxOf(lines, capHeight), capHeight };
    const clear = margin(capHeight) + SAFETY;
    return first(sheets, (sheet) => sheet.place(size, clear, sheet.spotOf(at), others));
  });
}

function lyingAt({ Origin, U, Normal, CapHeight }: MarkFrame, lines: string[]): Lying {
  return {
    origin: vectorOf(Origin),
    u: unit(vectorOf(U)),
    normal: unit(vectorOf(Normal)),
    ...boxOf(lines, CapHeight),
    capHeight: CapHeight,
  };
}

function problemOf(mesh: Mesh, flat: Flat, mark: Lying, others: Lying[]): string | undefined {
  if (!isOn(mesh, flat, mark, margin(mark.capHeight))) {
    return "It does not lie wholly on a flat face there.";
  }
  return others.some((other) => meets(mark, other)) ? "It runs into another mark." : undefined;
}

/**
 * On the largest face with room, or one of the next: straight, or else turned by a quarter. A face that
 * has room only for a smaller size goes before the next face, so that a text stays there as it grows.
 */
function roomFor(
  cut: Cut,
  sizes: readonly number[],
  item: EngineItem,
  mesh: Mesh,
  others: Lying[],
): Lying | undefined {
  const choice = cut.id === "" ? item.marks.choice : 0;
  const { rotation = STRAIGHT } = item;
  const found: Lying[] = [];
  for (const flat of byPreference(mesh, rotation)) {
    const lying = first(sizes, (capHeight) => {
      const size = { ...boxOf(cut.lines, capHeight), capHeight };
      if (flat.area < size.w * size.h) return undefined;
      const sheets = sheetsOf(mesh, flat, rotation);
      const place = (clear: number) =>
        first(sheets, (sheet) => sheet.place(size, clear, sheet.middle, others));
      const clear = margin(capHeight) + SAFETY;
      return place(clear + AIRY) ?? place(clear);
    });
    if (lying) found.push(lying);
    if (found.length > choice) break;
  }
  return found[choice % found.length];
}

/** The first result that there is. */
function first<T, U>(list: readonly T[], find: (one: T) => U | undefined): U | undefined {
  for (const one of list) {
    const found = find(one);
    if (found) return found;
  }
  return undefined;
}
