/*
 * Reads the theme's style sheet as text and checks that its text colours stand out enough from the
 * grounds they are used on, in light and in dark. A token's value is reduced to four numbers by
 * answering its innermost CSS function first, and going back to the sheet for each variable.
 * Translucent colours are then laid over an opaque ground before the two luminances are compared.
 * Pairs that fall short are gathered in a list, so one run names them all.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";

type Colour = [red: number, green: number, blue: number, alpha: number];

const sheet = readFileSync(new URL("./theme.css", import.meta.url), "utf8");

type Theme = "light" | "dark";

/** A token's value in one theme, worked out from the innermost brackets outwards. */
function token(name: string, theme: Theme): Colour {
  let value = new RegExp(`--${name}: ([^;]+);`).exec(sheet)?.[1] ?? "";
  // CALL matches only brackets with none inside. Each answer goes back as numbers parted by
  // spaces, without commas, so the function around it still splits into the right arguments:
  // `light-dark(#ffffff, #000000)` becomes `0 0 0 1` in dark.
  for (let call = CALL.exec(value); call; call = CALL.exec(value)) {
    const [whole, of = "", inner = ""] = call;
    const result = answer(
      of,
      inner.split(",").map((part) => part.trim()),
      theme,
    );
    value = value.replace(whole, result.join(" "));
  }
  return colour(value);
}
const CALL = /([\w-]+)\(([^()]*)\)/;

function answer(of: string, [first = "", second = "", third = ""]: string[], theme: Theme): Colour {
  if (of === "var") return token(first.slice(2), theme);
  if (of === "light-dark") return colour(theme === "light" ? first : second);
  // Turns `0 0 0 / 50%` into `0 0 0 0.5`. Without an alpha only three parts are left, which
  // `colour` refuses.
  if (of === "rgb") return colour(first.replace(/\/ (\d+)%/, (_, alpha) => `${alpha / 100}`));
  // Whatever is no other function is read as a mix: the second argument's share becomes its alpha
  // over the third, and the first argument is ignored. A second argument without a whole
  // percentage ends in the error of `colour`.
  const [, ink = "", share] = /^(.+) (\d+)%$/.exec(second) ?? [];
  return over(tint(colour(ink), Number(share) / 100), colour(third));
}

function colour(text: string): Colour {
  const hex = /^#(..)(..)(..)$/.exec({ black: "#000000", white: "#ffffff" }[text] ?? text);
  const parts = hex
    ? [...hex.slice(1).map((part) => Number.parseInt(part, 16)), 1]
    : text.split(" ").map(Number);
  // Anything unresolved, such as a missing token or an unknown keyword, throws here instead of
  // passing as a wrong ratio.
  if (parts.length !== 4 || parts.some(Number.isNaN)) throw new Error(`"${text}" is no colour`);
  return parts as Colour;
}

const tint = ([r, g, b]: Colour, alpha: number): Colour => [r, g, b, alpha];

/** What is seen of `top` laid over an opaque ground. */
function over(top: Colour, ground: Colour): Colour {
  const mix = (i: 0 | 1 | 2) => top[i] * top[3] + ground[i] * (1 - top[3]);
  return [mix(0), mix(1), mix(2), 1];
}

function luminance(of: Colour): number {
  const light = (i: 0 | 1 | 2) => {
    const part = of[i] / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  };
  return 0.2126 * light(0) + 0.7152 * light(1) + 0.0722 * light(2);
}

function contrast(ink: Colour, ground: Colour): number {
  // The ink is blended first, as its alpha changes what is seen. Sorting keeps the ratio at 1 or
  // more, whichever is lighter: black on white gives 1.05 / 0.05 = 21.
  const [low = 0, high = 0] = [luminance(over(ink, ground)), luminance(ground)].sort(
    (a, b) => a - b,
  );
  return (high + 0.05) / (low + 0.05);
}

test.each(["light", "dark"] as const)("every text can be read on every ground, %s", (theme) => {
  const hard: string[] = [];
  const check = (ink: string, on: string, ground: Colour) => {
    const ratio = contrast(token(ink, theme), ground);
    // 4.5 is the least contrast that WCAG level AA asks for text of normal size.
    if (ratio < 4.5) hard.push(`${ink} on ${on}: ${ratio.toFixed(2)}`);
  };
  for (const page of ["window", "sheet"]) {
    const ground = token(page, theme);
    for (const ink of ["label", "label-2", "label-3", "accent-ink"]) {
      check(ink, page, ground);
      for (const box of ["field", "fill", "fill-strong", "selection-unfocused"])
        check(ink, `${box} on ${page}`, over(token(box, theme), ground));
    }
    for (const ink of ["red", "orange", "yellow", "green", "blue", "purple", "gray"]) {
      check(ink, page, ground);
      check(
        ink,
        `its own tint on ${page}`,
        over(tint(token(ink, theme), ink === "gray" ? 0.18 : 0.16), ground),
      );
    }
  }
  check("on-accent", "accent-face", token("accent-face", theme));
  check("on-selection", "selection", token("selection", theme));
  expect(hard).toEqual([]);
});
