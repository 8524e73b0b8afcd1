/** A preset's name without " @" and the printer it is made for. */
export function withoutPrinter(preset: string): string {
  return preset.replace(/ @.*$/s, "");
}

/** A preset's name as it is for every printer model. */
export function withoutModel(preset: string): string {
  return preset.replace(/ @BBL.*$/s, "");
}
