/** Two colours closer than this, in steps of red, green and blue, count as the same. */
const NEAR = 64;

type Rgb = [red: number, green: number, blue: number];

/** The red, green and blue of "#" and six hexadecimal digits. */
export function parse(color: string): Rgb | undefined {
  if (!/^#[0-9a-f]{6}$/i.test(color)) return undefined;
  const bits = Number.parseInt(color.slice(1), 16);
  return [bits >> 16, (bits >> 8) & 255, bits & 255];
}

export function sameColor(a: string, b: string): boolean {
  const one = parse(a);
  const other = parse(b);
  if (!one || !other) return false;
  return one.reduce((sum, value, i) => sum + (value - (other[i] ?? 0)) ** 2, 0) <= NEAR ** 2;
}

const hues: [below: number, name: string][] = [
  [70, "Yellow"],
  [165, "Green"],
  [195, "Cyan"],
  [255, "Blue"],
  [295, "Purple"],
];

/** A name for any colour; empty for what is none. */
export function guess(color: string): string {
  const rgb = parse(color);
  if (!rgb) return "";
  const [r, g, b] = rgb.map((value) => value / 255) as Rgb;
  const high = Math.max(r, g, b);
  const low = Math.min(r, g, b);
  const range = high - low;
  const light = (high + low) / 2;
  const saturation = range === 0 ? 0 : range / (1 - Math.abs(2 * light - 1));
  if (light < 0.12) return "Black";
  if (light > 0.92) return "White";
  if (saturation < 0.15) {
    if (light < 0.35) return "Dark gray";
    return light > 0.7 ? "Light gray" : "Gray";
  }
  const sixth =
    high === r ? (g - b) / range : high === g ? 2 + (b - r) / range : 4 + (r - g) / range;
  const hue = (sixth * 60 + 360) % 360;
  if (hue < 15 || hue >= 345) return light > 0.75 ? "Pink" : "Red";
  if (hue < 45) return light < 0.4 ? "Brown" : "Orange";
  return hues.find(([below]) => hue < below)?.[1] ?? "Pink";
}
