import { standing, UNMOVED } from "./moves";
import type { Matrix, Soup } from "./soup";
import type { Placed } from "./three-mf-model";
import { type Paint, statesIn } from "./three-mf-paint";
import type { ModelSettings, Settings, Told } from "./three-mf-settings";
import { type Lying, type Shapes, together } from "./three-mf-shapes";

/** A shape inside an object that is not printed itself, such as a "modifier_part". */
type ProjectVolume = { kind: string; name: string; soup: Soup; settings: Settings };

export type ProjectObject = {
  name: string;
  /** In its own frame, as are the volumes in it. */
  soup: Soup;
  /** From 1: which of the project's filaments it is printed in, the main one first. */
  filaments: number[];
  settings: Settings;
  volumes: ProjectVolume[];
  /** Triangles that are to have support, and those that are to have none. */
  paint: { triangles: number[]; blocked: number[] };
  /** What else it has and no part here can have, in words. */
  lost: string[];
};

const SUPPORTED = 1;
const BLOCKED = 2;

/** An object with the parts in it that are printed made into one; `nameless` is for one without a name. */
export function objectOf(
  item: Placed,
  scale: Matrix,
  shapes: Shapes,
  { objects, parts }: ModelSettings,
  nameless: string,
): ProjectObject {
  const told = objects.get(item.id);
  const own = shapes.modelAt(item.path).objects.get(item.id);
  const name = told?.name || own?.name || nameless;
  const usual = told?.filament || 1;
  const bodies: Lying[] = own?.mesh ? [{ mesh: own.mesh, matrix: UNMOVED }] : [];
  const filaments = new Set(own?.mesh && filamentsIn(own.mesh.paint, usual));
  const inside: Told[] = [];
  const volumes: ProjectVolume[] = [];
  for (const part of own?.parts ?? []) {
    const about = parts.get(`${item.id} ${part.id}`);
    const lying = shapes.lying(part);
    const filament = about?.filament || usual;
    if (!about?.kind || about.kind === "normal_part") {
      bodies.push(lying);
      if (about) inside.push(about);
      for (const one of filamentsIn(lying.mesh.paint, filament)) filaments.add(one);
    } else {
      const { kind, name, settings } = about;
      volumes.push({ kind, name, settings, soup: standing(together([lying]).soup, scale) });
      if (kind === "modifier_part") filaments.add(filament);
    }
  }
  const { soup, paint } = together(bodies);
  const of = told?.settings ?? {};
  const settings = { ...of, ...sharedBy(inside.map((part) => ({ ...of, ...part.settings }))) };
  const isLost = ([key, value]: [string, string]) => settings[key] !== value;
  const apart = inside.filter((part) => Object.entries(part.settings).some(isLost));
  const { triangles, blocked, lost } = supportsOn(paint);
  return {
    name,
    soup: standing(soup, scale),
    filaments: [...filaments],
    settings,
    volumes,
    paint: { triangles, blocked },
    lost: [
      ...lost.map((what) => `${what} on ${name}`),
      ...apart.map((part) => `settings that only ${part.name || "a part"} has in ${name}`),
    ],
  };
}

/** The filaments that triangles are printed in: their part's own, unless they are painted. */
function filamentsIn(paint: readonly Paint[], own: number): number[] {
  const codes = new Set(paint.map(({ color = "0" }) => color));
  const states = new Set([...codes].flatMap((code) => [...statesIn(code)]));
  return [...states].sort((a, b) => a - b).map((state) => state || own);
}

const sharedBy = ([first = {}, ...others]: readonly Settings[]): Settings =>
  Object.fromEntries(
    Object.entries(first).filter(([key, value]) => others.every((one) => one[key] === value)),
  );

/** A triangle that is to have support on a piece of it has it as a whole. */
function supportsOn(paint: readonly Paint[]) {
  const triangles: number[] = [];
  const blocked: number[] = [];
  const lost = new Set<string>();
  for (const [triangle, { supports, seam, fuzzy_skin }] of paint.entries()) {
    if (seam) lost.add("the painted seam");
    if (fuzzy_skin) lost.add("the painted fuzzy skin");
    if (!supports) continue;
    const states = statesIn(supports);
    if (states.has(SUPPORTED)) triangles.push(triangle);
    else if (states.size === 1 && states.has(BLOCKED)) blocked.push(triangle);
    else if (states.has(BLOCKED)) lost.add("pieces of faces painted to have no supports");
    if (states.has(SUPPORTED) && states.size > 1) lost.add("the exact edges of painted supports");
  }
  return { triangles, blocked, lost: [...lost] };
}
