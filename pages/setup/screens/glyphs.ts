/*
 * Maps the names used on printer screens to SVG path data, so that a picture can draw an icon by
 * name. Some paths are written out here; the others are the `line` of a shared kit icon, read once
 * when the module loads, so a key missing from the kit would throw at that moment. The paths mix
 * open strokes with closed shapes and are meant to be stroked, not filled. Segments such as `h.01`
 * have next to no length and show as dots only where the line has round caps.
 */
import { ICONS } from "../../kit/icons";

/** The icons that printers have on their screens, as lines in a box 16 units wide. */
export const GLYPHS = {
  home: "M1.8 7.6 8 2.2l6.2 5.4M3.6 6v7.8h3.1V9.9h2.6v3.9h3.1V6",
  sliders:
    "M3.2 2v6.2M3.2 12v2M1.3 10.1a1.9 1.9 0 1 0 3.8 0a1.9 1.9 0 1 0-3.8 0zM8 2v1.4M8 7.2V14M6.1 5.3a1.9 1.9 0 1 0 3.8 0a1.9 1.9 0 1 0-3.8 0zM12.8 2v4.6M12.8 10.4V14M10.9 8.5a1.9 1.9 0 1 0 3.8 0a1.9 1.9 0 1 0-3.8 0z",
  reel: "M2 8a2.5 6 0 1 0 5 0a2.5 6 0 1 0-5 0zM4.5 7v2M6.4 4.3h4.2M6.4 11.7h4.2M10 2.1c2 .2 3.6 2.8 3.6 5.9s-1.6 5.7-3.6 5.9",
  nut: "M8 1.4l5.7 3.3v6.6L8 14.6l-5.7-3.3V4.7zM5.6 8a2.4 2.4 0 1 0 4.8 0a2.4 2.4 0 1 0-4.8 0z",
  chat: "M3.2 2.6h9.6a1.6 1.6 0 0 1 1.6 1.6v5.6a1.6 1.6 0 0 1-1.6 1.6H7.4l-3.2 2.6v-2.6h-1a1.6 1.6 0 0 1-1.6-1.6V4.2a1.6 1.6 0 0 1 1.6-1.6zM5 7h.01M8 7h.01M11 7h.01",
  boat: "M1.4 9.2l13.2-1.4c-.3 3.2-1.5 5.8-3 5.8H4.6c-1.8 0-2.8-2-3.2-4.4zM4.8 8.8V4.9h5.4v3.3M3.8 4.9h7.4M8.4 4.9V2.4",
  robot:
    "M4.2 5.2h7.6a1.8 1.8 0 0 1 1.8 1.8v4.8a1.8 1.8 0 0 1-1.8 1.8H4.2a1.8 1.8 0 0 1-1.8-1.8V7a1.8 1.8 0 0 1 1.8-1.8zM8 5.2V2.6M6.6 2.6h2.8M5.8 8.6v1.2M10.2 8.6v1.2M.8 8.4v2M15.2 8.4v2",
  tools:
    "M2.6 2.6l3.8 3.8M10.7 9.2l3.2 3.2a1.06 1.06 0 0 1-1.5 1.5L9.2 10.7zM12.5 2.1l-1.7 1.7 1.4 1.4 1.7-1.7a2.9 2.9 0 0 1-3.8 3.8l-5.9 5.9a1 1 0 0 1-1.4-1.4l5.9-5.9a2.9 2.9 0 0 1 3.8-3.8z",
  calibrate:
    "M8 11V6M5.9 7.9 8 5.8l2.1 2.1M1.7 9.4L1 9.4M2.3 6.7L1.7 6.4M4.1 4.5L3.6 3.9M6.6 3.3L6.4 2.6M9.4 3.3L9.6 2.6M11.9 4.5L12.4 3.9M13.7 6.7L14.3 6.4M14.3 9.4L15 9.4M3.4 13a7 5 0 0 0 9.2 0",
  gear: "M6.8 3.1L7 1.4L9 1.4L9.2 3.1L10.6 3.7L12 2.6L13.4 4L12.3 5.4L12.9 6.8L14.6 7L14.6 9L12.9 9.2L12.3 10.6L13.4 12L12 13.4L10.6 12.3L9.2 12.9L9 14.6L7 14.6L6.8 12.9L5.4 12.3L4 13.4L2.6 12L3.7 10.6L3.1 9.2L1.4 9L1.4 7L3.1 6.8L3.7 5.4L2.6 4L4 2.6L5.4 3.7zM5.9 8a2.1 2.1 0 1 0 4.2 0a2.1 2.1 0 1 0-4.2 0z",
  refresh: ICONS["arrow.clockwise"].line,
  help: ICONS["questionmark.circle"].line,
  folder: ICONS.folder.line,
  print: ICONS.printer.line,
  chevron: ICONS["chevron.right"].line,
  up: ICONS["chevron.up"].line,
  down: ICONS["chevron.down"].line,
  back: ICONS["chevron.left"].line,
  wifi: "M1.4 6a9.6 9.6 0 0 1 13.2 0M3.7 8.5a6.2 6.2 0 0 1 8.6 0M6 10.9a2.9 2.9 0 0 1 4 0M8 13.2h.01",
};

/**
 * Follows the keys above, so a glyph that is added or renamed there changes this type too, and
 * uses of a name that is gone no longer compile.
 */
export type GlyphName = keyof typeof GLYPHS;
