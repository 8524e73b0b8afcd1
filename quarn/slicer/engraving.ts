import type { CrossSection, ManifoldToplevel, Vec2 } from "manifold-3d";
import type { MarkFrame, Vector } from "../../engine/records";
import { LINE_PITCH, lettersOf } from "../../geometry/letters";
import type { Solid } from "../mesh/workshop";

/** Strokes from point to point, each told by two digits: 0 to 4 across and 0 to 6 up, accents 7 and 8. */
const STROKES: Record<string, string> = {
  A: "002640 1333",
  B: "0006364544330300 3342413000",
  C: "45361605011030 3041",
  D: "00062644422000",
  E: "46060040 0333",
  F: "460600 0333",
  G: "45361605011030414323",
  H: "0006 4046 0343",
  I: "2026",
  J: "4641301001",
  K: "0006 460340",
  L: "060040",
  M: "0006234640",
  N: "00064046",
  O: "100105163645413010",
  P: "00063645443303",
  Q: "100105163645413010 2240",
  R: "00063645443303 2340",
  S: "453616050413334241301001",
  T: "0646 2620",
  U: "060110304146",
  V: "062046",
  W: "0610243046",
  X: "0046 0640",
  Y: "062346 2320",
  Z: "06460040",
  Ø: "100105163645413010 0046",
  Ł: "060040 0224",
  Æ: "0026 46262040 1343",
  // What makes a capital of "ß".
  SS: "0005163645342333424130",
  0: "100105163645413010 1135",
  1: "142620",
  2: "05163645440040",
  3: "05163645443313 334241301001",
  4: "30360242",
  5: "460603334241301001",
  6: "453616050110304142331302",
  7: "064610",
  8: "13040516364544331302011030414233",
  9: "011030414536160504133344",
  "-": "1333",
  "+": "1333 2125",
  ".": "2021",
  ",": "2110",
  ":": "2122 2425",
  "/": "0046",
  "(": "36141236 3230",
  ")": "16343230",
  "!": "2622 2021",
  "?": "051636452322 2021",
  "'": "2624",
  "‘": "2624",
  "’": "2624",
  '"': "0604 4644",
  "“": "1614 2624",
  "”": "1614 2624",
  "&": "4014152635340201102042",
  "°": "26353423141526",
  " ": "",
};
const ACCENTS: Record<string, string> = {
  "\u0300": "1827",
  "\u0301": "2738",
  "\u0302": "172837",
  "\u0303": "07182738",
  "\u0308": "1718 3738",
  "\u030a": "1718282717",
  "\u030c": "182738",
};
/** Of a letter that is not among them. */
const OTHER = "0006464000";

/** In heights of capitals: how wide a stroke is, and how much of a letter's room stays free. */
const STROKE = 0.14;
const FREE = 0.24;
/** So high are small letters, which look like capitals. */
const SMALL = 0.76;

/** A stroke as a rectangle that reaches a little beyond both of its ends. */
function stroke([ax, ay]: Vec2, [bx, by]: Vec2): Vec2[] {
  const length = Math.hypot(bx - ax, by - ay) || 1;
  const [x, y] = [((bx - ax) / length) * (STROKE / 2), ((by - ay) / length) * (STROKE / 2)];
  return [
    [ax - x + y, ay - y - x],
    [bx + x + y, by + y - x],
    [bx + x - y, by + y + x],
    [ax - x - y, ay - y + x],
  ];
}

/** Lines of text with capitals of height 1, their lower left corner at the origin. */
function drawn({ CrossSection }: ManifoldToplevel, lines: readonly string[]): CrossSection {
  const strokes: Vec2[][] = [];
  for (const [i, line] of lines.entries()) {
    const foot = (lines.length - 1 - i) * LINE_PITCH;
    for (const { letter, x, width } of lettersOf(line)) {
      const [plain = "", accent = ""] = letter.normalize("NFD");
      const capital = plain.toUpperCase();
      const size = plain === capital ? 1 : SMALL;
      const left = x + FREE / 2;
      const across = Math.max(0.02, width - FREE) / 4;
      const pointAt = (digits: string): Vec2 => [
        left + Number(digits[0]) * across,
        foot + (STROKE / 2 + (Number(digits[1]) / 6) * (1 - STROKE)) * size,
      ];
      const paths = `${STROKES[capital] ?? OTHER} ${ACCENTS[accent] ?? ""}`;
      for (const path of paths.split(" ")) {
        const points = (path.match(/\d\d/g) ?? []).map(pointAt);
        points.slice(1).forEach((to, at) => {
          strokes.push(stroke(points[at] as Vec2, to));
        });
      }
    }
  }
  return CrossSection.nonZero(strokes);
}

/** In mm: the letters begin this far off their face, so that nothing of it stays over them. */
const OFF = 0.05;

/** The letters of a mark as a solid that reaches `depth` mm into its face. */
export function lettering(
  tools: ManifoldToplevel,
  text: string,
  { Origin, U, Normal, CapHeight }: MarkFrame,
  depth: number,
): Solid {
  const flat = drawn(tools, text.split("\n")).scale(CapHeight);
  const [u, n, at] = [U, Normal, Origin].map(({ X, Y, Z }: Vector) => [X, Y, Z] as const);
  const [ux, uy, uz] = u as Point;
  const [nx, ny, nz] = n as Point;
  const up = [ny * uz - nz * uy, nz * ux - nx * uz, nx * uy - ny * ux] as const;
  return flat
    .extrude(depth + OFF)
    .translate(0, 0, -depth)
    .transform([ux, uy, uz, 0, ...up, 0, nx, ny, nz, 0, ...(at as Point), 1]);
}

type Point = readonly [number, number, number];
