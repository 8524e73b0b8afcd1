/** From the foot of one line that is cut into a part to the next, in heights of its capitals. */
export const LINE_PITCH = 1.7;

/** The room that letters take, in heights of capitals. */
const WIDTHS: readonly (readonly [width: number, letters: string])[] = [
  [0.4, " '‘’!,.:;Iijlıł|"],
  [0.55, '"“”()/[\\]frt{}-_'],
  [0.75, "*1?^`s"],
  [0.85, "27EFJLŁacehknoøuvxyz"],
  [0.95, "#$&+0345689<=>BKPRSTXZbdgpqß~"],
  [1.05, "ACDGHNØUVY"],
  [1.15, "%OQw"],
  [1.25, "MmÆæŒœ"],
  [1.45, "@W"],
];
/** Of letters that few marks hold, as those of other alphabets. */
const otherWidth = (letter: string) =>
  /\p{Ll}/u.test(letter) ? 0.95 : /\p{Lu}/u.test(letter) ? 1.1 : 1.25;

const widths = new Map(WIDTHS.flatMap(([width, letters]) => [...letters].map((it) => [it, width])));

/** An accent takes no room of its own. */
const widthOf = (letter: string) =>
  widths.get(letter) ?? widths.get(letter.normalize("NFD").charAt(0)) ?? otherWidth(letter);

/** Where each letter of a line stands, from where its room begins, in heights of capitals. */
export function lettersOf(line: string): { letter: string; x: number; width: number }[] {
  let x = 0;
  return [...line.normalize()].map((letter) => {
    const width = widthOf(letter);
    x += width;
    return { letter, x: x - width, width };
  });
}

/** The box of some lines with capitals of the given height, in mm. */
export function boxOf(lines: readonly string[], capHeight: number): { w: number; h: number } {
  const across = lines.map((line) => {
    const last = lettersOf(line).at(-1);
    return last ? last.x + last.width : 0;
  });
  return {
    w: capHeight * Math.max(0, ...across),
    h: capHeight * (1 + LINE_PITCH * (lines.length - 1)),
  };
}

/** The border that stays clear round a mark, in mm. */
export const margin = (capHeight: number) => 0.5 + 0.25 * capHeight;
