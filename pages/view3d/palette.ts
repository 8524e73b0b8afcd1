import { Color, type ColorRepresentation, MeshStandardMaterial } from "three";

// Colours given in hexadecimal are sRGB; the library keeps them in linear light, in which they are
// mixed and compared.

/** A part's colour when none is set. */
export const NEUTRAL = "#b4bac2";

/** How strong the lights are. */
export const SKY = 0.45;
export const KEY = 1.2;
export const FILL = 0.4;
export const RIM = 0.9;
export const ROOM = 0.5;

/** How opaque parts are while something inside or under them shows. */
export const SEE_THROUGH = 0.4;

const DARK = { backdrop: ["#666b73", "#4a4e55"], plate: new Color(0x646a72) } as const;
const LIGHT = { backdrop: ["#eceef1", "#cdd1d7"], plate: new Color(0x8a9098) } as const;

/** The backdrop from top to bottom, and the plate. */
export const palette = (dark: boolean) => (dark ? DARK : LIGHT);

/** A plate's lines. */
export const grid = (plate: Color) => ({
  faint: plate.clone().multiplyScalar(0.86),
  strong: plate.clone().multiplyScalar(0.68),
});

/** What every part is drawn in. Its faces give way a little to the lines that lie on them. */
export const partMaterial = (color: ColorRepresentation) =>
  new MeshStandardMaterial({
    color,
    roughness: 0.42,
    metalness: 0,
    polygonOffset: true,
    polygonOffsetFactor: 1,
    polygonOffsetUnits: 1,
  });

export const luminance = ({ r, g, b }: Color): number => 0.2126 * r + 0.7152 * g + 0.0722 * b;

/** Tells at once and at every change whether the page is dark. */
export function watchDark(told: (dark: boolean) => void): () => void {
  const preference = matchMedia("(prefers-color-scheme: dark)");
  const tell = () => told(preference.matches);
  preference.addEventListener("change", tell);
  tell();
  return () => preference.removeEventListener("change", tell);
}
