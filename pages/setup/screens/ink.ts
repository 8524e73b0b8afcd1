/** The colours that a printer's screen has for its words and icons. */
export const INK = {
  label: "var(--device-label)",
  "label-2": "var(--device-label-2)",
  green: "var(--device-green)",
  /** On a light ground. */
  screen: "var(--device-screen)",
};

export type Tone = keyof typeof INK;
