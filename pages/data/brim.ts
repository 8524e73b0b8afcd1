/** The lengths offered, in mm: only parts that long or longer get a brim. */
const SIZES = [100, 150, 200];

/** A brim as slicing settings and print defaults hold it. */
interface Brim {
  brim: boolean;
  /** In mm; 0 for every part. */
  brimFromMm: number;
}

export function brimWords(on: boolean, from: number): string {
  if (!on) return "Off";
  return from > 0 ? `Parts ${from} mm or longer` : "Every part";
}

/** The value of the choice that stands for it. */
export function brimValue(on: boolean, from: number): string {
  if (!on) return "off";
  return from > 0 ? String(from) : "on";
}

export function brimOf(value: string): Brim {
  if (value === "off" || value === "on") return { brim: value === "on", brimFromMm: 0 };
  return { brim: true, brimFromMm: Number(value) };
}

/** The choices, with a length that is not one of the usual in its place among them. */
export function brimOptions(from = 0): { value: string; label: string }[] {
  const sizes = from > 0 ? new Set([...SIZES, from]) : new Set(SIZES);
  const lengths = [...sizes].sort((a, b) => a - b);
  const choice = (on: boolean, size: number) => ({
    value: brimValue(on, size),
    label: brimWords(on, size),
  });
  return [choice(true, 0), ...lengths.map((size) => choice(true, size)), choice(false, 0)];
}
