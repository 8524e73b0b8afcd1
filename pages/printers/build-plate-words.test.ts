/*
 * Checks how a build plate is put into words and how a pop-up's text value carries a plate and its
 * side. Wordings are compared with literal text, while choices are written and parsed again, so
 * both directions have to agree. The catalogue test covers merging the types of several models.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import {
  BuildPlateSchema,
  BuildPlateSide,
  CatalogSchema,
} from "../../protocol/gen/quarn/v1/quarn_pb";
import {
  ADD_PLATE,
  choiceOf,
  NONE,
  onFull,
  onWords,
  parseChoice,
  plateTypes,
  whereWords,
} from "./build-plate-words";

const { UNSPECIFIED, FIRST, SECOND } = BuildPlateSide;

test("a plate on a printer in words", () => {
  // Each row holds the plate, its short words and its full words. A plate without a name goes by
  // its type, so the full words do not repeat it.
  const cases = [
    [undefined, "", ""],
    [{ type: "Textured PEI", name: "", sideName: "" }, "Textured PEI", "Textured PEI"],
    [{ type: "Smooth", name: "C", sideName: "side A" }, "C · side A up", "C · side A up · Smooth"],
  ] as const;
  for (const [plate, words, full] of cases) {
    expect([onWords(plate), onFull(plate)]).toEqual([words, full]);
  }
  // The first side is left without a name, so the last case below has to fall back to "first
  // side".
  const plate = create(BuildPlateSchema, { secondSide: "smooth", sideUp: SECOND });
  const named = (id: string) => id.toUpperCase();
  expect(whereWords(plate, named)).toBe("On no printer");
  expect(whereWords({ ...plate, printerId: "a1" }, named)).toBe("On A1, smooth up");
  expect(whereWords({ ...plate, printerId: "a1", sideUp: UNSPECIFIED }, named)).toBe(
    "On A1, first side up",
  );
});

test("a pop-up's value names the plate and its side", () => {
  for (const side of [FIRST, SECOND]) {
    expect(parseChoice(choiceOf({ id: "p1", side }))).toEqual({ id: "p1", side });
  }
  expect(choiceOf(undefined)).toBe(NONE);
  expect(parseChoice(NONE)).toEqual({ id: "", side: UNSPECIFIED });
  // This value carries no side, so it comes back whole as the id, and a caller can tell it by
  // that.
  expect(parseChoice(ADD_PLATE)).toEqual({ id: ADD_PLATE, side: UNSPECIFIED });
});

test("the catalogue's plate types, each once", () => {
  const models = [
    ["PEI", "Smooth"],
    ["Cool", "PEI"],
  ].map((plateTypes) => ({ plateTypes }));
  // "PEI" is in both models and keeps the place where it came first.
  expect(plateTypes(create(CatalogSchema, { models }))).toEqual(["PEI", "Smooth", "Cool"]);
  expect(plateTypes(undefined)).toEqual([]);
});
