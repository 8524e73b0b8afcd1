import type { Tint } from "../data/tags";

export interface PaletteColor {
  id: string;
  name: string;
  /** The colour itself. */
  swatch: string;
  /** The tint of a tag in this colour. */
  tint: Tint;
}

const color = (id: string, name: string, tint: Tint): PaletteColor => ({
  id,
  name,
  swatch: `var(--${tint})`,
  tint,
});

const BLUE = color("blue", "Blue", "chart-1");

/** The colours in which printers are told apart. */
export const PALETTE: PaletteColor[] = [
  BLUE,
  color("orange", "Orange", "chart-2"),
  color("purple", "Purple", "chart-3"),
  color("teal", "Teal", "chart-4"),
  color("pink", "Pink", "chart-5"),
];

export function paletteColor(id: string | undefined): PaletteColor {
  return PALETTE.find((color) => color.id === id) ?? BLUE;
}

/** Printer id → palette id. */
export type Chosen = Record<string, string>;

const isColor = (id: unknown) => PALETTE.some((color) => color.id === id);

/** The choices in a stored text, without any that cannot be read. */
export function parseChosen(text: string | undefined): Chosen {
  let stored: unknown;
  try {
    stored = JSON.parse(text ?? "");
  } catch {
    return {};
  }
  if (typeof stored !== "object" || !stored || Array.isArray(stored)) return {};
  return Object.fromEntries(Object.entries(stored).filter(([, id]) => isColor(id)));
}

/** A colour for every printer: the one chosen, else one that few others have. */
export function assign(ids: string[], chosen: Chosen): Chosen {
  const shown: Chosen = {};
  const uses = new Map(PALETTE.map(({ id }) => [id, 0]));
  const give = (printer: string, color: string) => {
    shown[printer] = color;
    uses.set(color, (uses.get(color) ?? 0) + 1);
  };
  for (const id of ids) {
    const color = chosen[id];
    if (color && isColor(color)) give(id, color);
  }
  for (const id of ids) {
    if (id in shown) continue;
    const least = Math.min(...uses.values());
    give(id, PALETTE.find((color) => uses.get(color.id) === least)?.id ?? BLUE.id);
  }
  return shown;
}
