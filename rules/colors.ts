/** Two colours closer than this, in steps of red, green and blue, count as the same. */
const NEAR = 64;

export type Rgb = [red: number, green: number, blue: number];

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
