import { stripExt } from "../../bridge/file-names";
import { FileKind, type Known } from "../../protocol";

const LONGEST_NAME = 48;

const kinds: Partial<Record<FileKind, string>> = {
  [FileKind.STL]: "STL",
  [FileKind.PROJECT]: "Bambu Studio project",
  [FileKind.SLICED]: "Sliced 3MF",
  [FileKind.STEP]: "STEP",
  [FileKind.OBJ]: "OBJ",
  [FileKind.AMF]: "AMF",
  [FileKind.GLTF]: "glTF",
  [FileKind.FBX]: "FBX",
} satisfies Record<Known<FileKind>, string>;

export function kindName(kind: FileKind): string {
  return kinds[kind] ?? "File";
}

/** A name as short as a list wants it: up to the first dash or colon that parts it. */
export function shortName(name: string): string {
  const whole = stripExt(name).trim();
  const [, head = whole] = /^(.+?)(?: [-–—] |: )/s.exec(whole) ?? [];
  return ellipsis(head, LONGEST_NAME);
}

/** A text cut to at most `longest` characters. */
export function ellipsis(text: string, longest: number): string {
  // By whole characters: half an emoji would be drawn as a question mark.
  const letters = [...text];
  if (letters.length <= longest) return text;
  const kept = letters.slice(0, longest - 1).join("");
  return `${kept.trimEnd()}…`;
}
