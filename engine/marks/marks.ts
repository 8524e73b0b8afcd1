import { boxOf, margin } from "../../geometry/letters";
import type { Mesh } from "../mesh";
import type { Meshes } from "../meshes";
import type { EngineItem, EngineMark, MarkFrame, Operations } from "../records";
import { Refusal } from "../refusal";
import { STRAIGHT } from "../turn";
import { dot, unit } from "../vectors";
import { type Cut, cutFor, cutsOf } from "./cuts";
import { flatAt } from "./flats";
import { frameOf, type Lying, vectorOf } from "./lying";
import { nameOf } from "./reading";
import { byPreference, isOn, meets, sheetsOf } from "./sheet";

// Heights of capitals, in mm.
const USUAL = 3.5;
const LEAST = 2;
const STEP = 0.25;

/** In mm: so much more than its margin a mark is given, as lengths are rounded on their way. */
const SAFETY = 0.06;
/** It looks better with so much more, if there is room. */
const AIRY = 1.5;

const NO_ROOM =
  "No flat face has room for it at the usual size. Pick a face to have it cut smaller.";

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
  const { lines, place } = cutFor(item, mark);
  const others = cutsOf(item).flatMap((cut) =>
    cut.id !== mark && cut.place ? [lyingAt(cut.place, cut.lines)] : [],
  );
  const way = unit(vectorOf(normal));
  const at = vectorOf(point);
  const sheets = sheetsOf(mesh, flatAt(mesh, way, dot(way, at)), item.rotation ?? STRAIGHT);
  const usual = Math.max(LEAST, place?.CapHeight ?? USUAL);
  for (let less = 0; usual - less > LEAST - STEP; less += STEP) {
    const cap = Math.max(LEAST, usual - less);
    const size = { ...boxOf(lines, cap), capHeight: cap };
    for (const sheet of sheets) {
      const lying = sheet.place(size, margin(cap) + SAFETY, sheet.spotOf(at), others);
      if (lying) return { place: frameOf(lying) };
    }
  }
  throw new Refusal(`That face has no room for it, even ${LEAST} mm high. Pick a larger flat one.`);
}

/** A part's text marks, those without a place put where they have room. */
export function placeTexts({ items }: Operations["placeTexts"]["asks"], meshes: Meshes) {
  const [item] = items as [EngineItem];
  const marked = new Map(
    marksOn(item, meshes.get(item.mesh)).map(({ cut, lying }) => [cut.id, lying]),
  );
  return {
    textMarks: item.marks.textMarks.map((text) => {
      const lying = marked.get(text.id);
      return { ...text, place: text.place ?? (lying && frameOf(lying)) };
    }),
  };
}

function marksOn(item: EngineItem, mesh: Mesh): Marked[] {
  const there: Lying[] = [];
  const marked = new Map<Cut, Marked>();
  const cuts = cutsOf(item);
  for (const cut of cuts) {
    if (!cut.place) continue;
    const lying = lyingAt(cut.place, cut.lines);
    marked.set(cut, { cut, lying, problem: problemOf(mesh, lying, there) });
    there.push(lying);
  }
  for (const cut of cuts) {
    if (cut.place) continue;
    const lying = roomFor(cut, item, mesh, there);
    marked.set(cut, { cut, lying, problem: lying ? undefined : NO_ROOM });
    if (lying) there.push(lying);
  }
  return cuts.map((cut) => marked.get(cut) as Marked);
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

function problemOf(mesh: Mesh, mark: Lying, others: Lying[]): string | undefined {
  const flat = flatAt(mesh, mark.normal, dot(mark.origin, mark.normal));
  if (!isOn(mesh, flat, mark, margin(mark.capHeight))) {
    return "It does not lie wholly on a flat face there.";
  }
  return others.some((other) => meets(mark, other)) ? "It runs into another mark." : undefined;
}

/** On the largest face with room, or one of the next: straight, or else turned by a quarter. */
function roomFor(cut: Cut, item: EngineItem, mesh: Mesh, others: Lying[]): Lying | undefined {
  const size = { ...boxOf(cut.lines, USUAL), capHeight: USUAL };
  const choice = cut.id === "" ? item.marks.choice : 0;
  const { rotation = STRAIGHT } = item;
  const clear = margin(USUAL) + SAFETY;
  const found: Lying[] = [];
  for (const flat of byPreference(mesh, rotation)) {
    if (flat.area < size.w * size.h) continue;
    const sheets = sheetsOf(mesh, flat, rotation);
    const place = (clear: number) =>
      first(sheets, (sheet) => sheet.place(size, clear, sheet.middle, others));
    const lying = place(clear + AIRY) ?? place(clear);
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
