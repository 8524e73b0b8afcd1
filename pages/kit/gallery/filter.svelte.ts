/** What the gallery shows: the widgets whose names hold the text, in one theme or in both. */
export const shown = $state({ text: "", theme: "both" as "both" | "light" | "dark" });

export function isShown(name: string): boolean {
  return name.toLowerCase().includes(shown.text.trim().toLowerCase());
}
