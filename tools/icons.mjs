// Makes pages/kit/icons.ts: `node tools/icons.mjs`.
// The drawings come from lucide-static, which draws in a box of 24 units; ours is 16 wide. Each icon
// becomes one path, so that lines which cross stay even when the ink is see-through.
import { readFileSync, writeFileSync } from "node:fs";
import { fileURLToPath } from "node:url";

/**
 * The URL of ".." ends in a slash, and so does this path: what follows is appended without one. It
 * doesn't depend on the folder the script is started from.
 */
const root = fileURLToPath(new URL("..", import.meta.url));
const source = `${root}node_modules/lucide-static/`;
/** @type {Record<string, [tag: string, shape: Record<string, string>][]>} */
const drawn = JSON.parse(readFileSync(`${source}icon-nodes.json`, "utf8"));

/**
 * Both are in our 16 units already and are never scaled. The slab is a bar from 2 to 14 across and
 * from 2.5 to 5 down, so the legs joined to it begin at 5.
 */
const SLAB = "M2 2.5h12v2.5H2z";
const SLASH = "M1.5 1.5l13 13";

/**
 * Our names, in the order of the table, with the drawing each takes over. One that begins with "M"
 * is drawn here.
 */
const NAMES = {
  magnifyingglass: "search",
  plus: "plus",
  minus: "minus",
  xmark: "x",
  checkmark: "check",
  "checkmark.circle": "circle-check",
  "chevron.right": "chevron-right",
  "chevron.left": "chevron-left",
  "chevron.down": "chevron-down",
  "chevron.up": "chevron-up",
  "chevron.up.chevron.down": "chevrons-up-down",
  ellipsis: "ellipsis",
  "line.3.horizontal": "menu",
  "circle.grid.2x3": "grip-vertical",
  "list.bullet": "list",
  "list.bullet.indent": "M2 3.5h12M5 8h.01M7.5 8H14M5 12.5h.01M7.5 12.5H14",
  "square.grid.2x2": "layout-grid",
  "slider.horizontal.3":
    "M2 3.5h5.5M10.5 3.5H14M9 2v3M2 8h1.5M6.5 8H14M5 6.5v3M2 12.5h7.5M12.5 12.5H14M11 11v3",
  gearshape: "settings",
  power: "power",

  "arrow.up": "arrow-up",
  "arrow.down": "arrow-down",
  "arrow.down.to.line": "arrow-down-to-line",
  "arrow.clockwise": "rotate-cw",
  "arrow.triangle.2.circlepath": "refresh-cw",
  "rotate.3d": "rotate-3d",
  "arrow.uturn.backward": "undo-2",
  "arrow.merge": "merge",
  "arrow.up.forward.app": "external-link",
  "arrow.up.left.and.arrow.down.right": "maximize-2",
  "square.and.arrow.up": "share",
  "square.and.arrow.down": "import",
  "tray.and.arrow.down": "download",
  link: "link",

  play: "play",
  pause: "pause",
  stop: "square",
  camera: "camera",
  "play.rectangle": "square-play",
  "record.circle": "circle",
  timelapse: "M8 4.8V8l2.1 1.4",
  bolt: "zap",
  video: "video",
  mic: "mic",
  waveform: "audio-lines",
  "speaker.wave.2": "volume-2",
  "speaker.slash": "volume-x",
  "video.slash": "video-off",
  photo: "image",

  folder: "folder",
  doc: "file",
  "doc.on.doc": "copy",
  cube: "box",
  "square.stack": "gallery-vertical-end",
  "square.3.layers.3d": "layers",
  supports: `${SLAB}M4 5v8.5M8 5v8.5M12 5v8.5`,
  "supports.none": `${SLAB}M4 5v8.5M8 8v5.5M12 5v4.5${SLASH}`,
  "supports.tree": "M2 2h12M2 14h12M8 14v-3.5M8 10.5 5 7.5V5M5 7.5 3 5.2M8 10.5l3-3V5M11 7.5l2-2.3",
  "supports.bed": "M1.5 13.5h13M4 13.5V5.3L8 3l4 2.3v8.2M4 5.3l4 2.2 4-2.2M8 7.5v6",
  printer: "printer",
  tray: "inbox",
  pencil: "pencil",
  trash: "trash",
  tag: "tag",
  key: "key",
  lock: "lock",
  creditcard: "credit-card",
  qrcode: "qr-code",
  keyboard: "keyboard",
  cursorarrow: "mouse-pointer",
  "macwindow.badge.plus":
    "M8 13H3.5A1.5 1.5 0 0 1 2 11.5v-8A1.5 1.5 0 0 1 3.5 2h9A1.5 1.5 0 0 1 14 3.5V8M2 5.5h12M12.5 10.5v4M10.5 12.5h4",
  externaldrive: "hard-drive",
  cpu: "cpu",
  terminal: "square-terminal",
  app: "panel-top",
  gauge: "gauge",
  "chart.xyaxis.line": "chart-line",
  thermometer: "thermometer",
  number: "hash",
  lightbulb: "lightbulb",
  paintpalette: "palette",
  target: "target",
  clock: "clock",
  "sun.max": "sun",
  moon: "moon",
  eye: "eye",
  "eye.slash": "eye-off",

  person: "user",
  "person.2": "users",
  message: "message-circle",
  "questionmark.message": "message-circle-question-mark",
  "message.2": "messages-square",
  bell: "bell",
  paperplane: "send",

  "info.circle": "info",
  "questionmark.circle": "circle-question-mark",
  "exclamationmark.triangle": "triangle-exclamation-point",
  "xmark.octagon": "octagon-x",

  "hand.raised": "hand",
  square: "square",
  diamond: "diamond",
  circle: "circle",
  "arrow.up.right": "arrow-up-right",
  "line.diagonal": "slash",
  scribble:
    "M2 10.5C3.5 5 6 2 7.3 3.2 9 4.8 4 11 5.6 12.2c1.5 1.1 4-5 5.6-4 1.4.9-1.2 3.8.2 4.6.9.5 2-.4 2.6-1.3",
  textformat: "type",
  eraser: "eraser",
  "lock.open": "lock-open",
  "arrow.uturn.forward": "redo-2",
  "sidebar.left": "panel-left",
};

/** What two icons have beside their lines. */
const MORE = {
  "record.circle": { solid: "M5.4 8a2.6 2.6 0 1 0 5.2 0a2.6 2.6 0 1 0-5.2 0z" },
  timelapse: { dashed: "M1.5 8a6.5 6.5 0 1 0 13 0a6.5 6.5 0 1 0-13 0" },
};

/** @param {number | string | undefined} value */
const scaled = (value) => `${Math.round((Number(value ?? 0) * 2000) / 3) / 1000}`;

/** @param {string} path */
function scaledPath(path) {
  // Stays empty until the first command is written, which is how the loop knows that it is at the
  // path's beginning.
  let out = "";
  // Splits the path into a letter and the text up to the next letter. Absolute and relative
  // commands can be treated alike, because scaling by two thirds about the corner 0 0 moves
  // nothing else: 24 becomes 16.
  for (const [, command = "", rest = ""] of path.matchAll(/([a-z])([^a-z]*)/gi)) {
    // The two flags of an arc may stand against each other and against the number after them.
    const numbers =
      command.toLowerCase() === "a"
        ? [...rest.matchAll(ARC)].flatMap((arc) => [
            ...[arc[1], arc[2]].map(scaled),
            ...arc.slice(3, 6),
            ...[arc[6], arc[7]].map(scaled),
          ])
        : (rest.match(/-?(\d+\.?\d*|\.\d+)/g) ?? []).map(scaled);
    // A path's first move counts from the corner of the box, also when it follows another path.
    const [x, y, ...lines] = numbers;
    // Further pairs after a move are lines, relative after "m" and absolute after "M". As the move
    // itself is always written as "M", the lines need their own letter to keep that meaning: "m5
    // 12 3 4" becomes "M3.333 8l2 2.667".
    if (!out)
      out = `M${x} ${y}${lines.length ? `${command === "m" ? "l" : "L"}${lines.join(" ")}` : ""}`;
    else out += command + numbers.join(" ");
  }
  // A minus sign parts two numbers by itself, so the space before it can go.
  return out.replaceAll(" -", "-");
}
/**
 * An arc has seven values: two radii, a rotation, two flags and an end point. Flags match a single
 * digit and separators may be missing, so "2 2 0 012 2" is read as 2, 2, 0, 0, 1, 2, 2. Only the
 * radii and the end point are lengths; rotation and flags pass through unscaled.
 */
const NUMBER = "(-?(?:\\d+\\.?\\d*|\\.\\d+))";
const ARC = new RegExp(
  [NUMBER, NUMBER, NUMBER, "([01])", "([01])", NUMBER, NUMBER].join("[\\s,]*"),
  "g",
);

/**
 * @param {string} tag
 * @param {Record<string, string>} shape
 */
function path(tag, shape) {
  // The top left corner of a rectangle or the centre of a circle, still in units of 24; what is
  // left out counts as 0.
  const [x, y] = [Number(shape.x ?? shape.cx ?? 0), Number(shape.y ?? shape.cy ?? 0)];
  if (tag === "path") return scaledPath(shape.d ?? "");
  if (tag === "line") return scaledPath(`M${shape.x1} ${shape.y1}L${shape.x2} ${shape.y2}`);
  // Points after the first are further pairs of the move, which `scaledPath` turns into lines; a
  // polygon only adds the closing "z".
  if (tag === "polyline") return scaledPath(`M${shape.points}`);
  if (tag === "polygon") return scaledPath(`M${shape.points}z`);
  if (tag === "circle") {
    const r = Number(shape.r);
    // Small rings are meant as dots: a line of almost no length, which its round ends make one.
    if (r <= 1) return `M${scaled(x)} ${scaled(y)}h.01`;
    // Two half circles from the leftmost point and back, since an arc that ends where it starts
    // draws nothing. A centre of 12 12 with radius 10 starts at "M2 12" and goes 20 right, then 20
    // left, which scales to 13.333.
    return scaledPath(`M${x - r} ${y}a${r} ${r} 0 1 0 ${2 * r} 0a${r} ${r} 0 1 0 ${-2 * r} 0z`);
  }
  if (tag === "rect") {
    const [w, h, r] = [Number(shape.width), Number(shape.height), Number(shape.rx ?? 0)];
    // A quarter turn clockwise to the given offset; without a radius it is empty and the sides
    // meet in a sharp corner.
    const corner = (/** @type {string} */ to) => (r ? `a${r} ${r} 0 0 1 ${to}` : "");
    // Goes clockwise from the end of the top left corner, each side shortened by the radius at
    // both ends. With x and y 3, width and height 18 and radius 2 it starts at "M5 3" and has
    // sides of 14; the last two run backwards, as -14.
    return scaledPath(
      `M${x + r} ${y}h${w - 2 * r}${corner(`${r} ${r}`)}v${h - 2 * r}${corner(`${-r} ${r}`)}` +
        `h${2 * r - w}${corner(`${-r} ${-r}`)}v${2 * r - h}${corner(`${r} ${-r}`)}z`,
    );
  }
  // A new kind of shape in the package stops the script here, before anything is written, so the
  // icons made earlier stay as they were.
  throw new Error(`no way to draw a ${tag}`);
}

/**
 * `path` may be called only from here on: it reaches `NUMBER` and `ARC`, which are constants set
 * further up but below the functions that use them.
 */
const rows = Object.entries(NAMES).map(([name, from]) => {
  const shapes = drawn[from];
  if (!shapes && !from.startsWith("M")) throw new Error(`lucide-static has no ${from}`);
  // Shapes can simply be strung together because each begins with an absolute "M". Our own
  // drawings are taken as they stand, without scaling.
  const line = shapes ? shapes.map(([tag, shape]) => path(tag, shape)).join("") : from;
  // Undefined for icons that have only lines, and spreading that adds nothing. The name is quoted
  // in the row because many hold dots.
  const more = /** @type {Record<string, object>} */ (MORE)[name];
  return `  ${JSON.stringify(name)}: ${JSON.stringify({ line, ...more })},`;
});

const licence = readFileSync(`${source}LICENSE`, "utf8").trim();
writeFileSync(
  `${root}pages/kit/icons.ts`,
  `/*!
Most of these drawings are from Lucide (https://lucide.dev), under this licence:

${licence}
*/

// Made by tools/icons.mjs: change the names there and run it again.

/** A drawing in a box 16 units wide: its lines, and what two icons have beside them. */
export type Drawing = { line: string; solid?: string; dashed?: string };

export const ICONS = {
${rows.join("\n")}
} satisfies Record<string, Drawing>;

export type IconName = keyof typeof ICONS;
`,
);
console.log(`${rows.length} icons`);
