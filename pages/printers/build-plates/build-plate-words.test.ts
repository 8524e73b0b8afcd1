/*
 * Checks the pop-up that records which plate lies on a printer: its entries, the values behind
 * them, and the words for a plate already placed. Entries are compared as one ordered list, so
 * their order counts as much as their text.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { BuildPlateSchema, BuildPlateSide } from "../../../protocol";
import { choiceOf, onFull, parseChoice, plateChoices, whereWords } from "./build-plate-words";

/**
 * Capitals show in the results where a printer's name was looked up instead of its id being used.
 */
const nameOf = (id: string) => id.toUpperCase();

test("a printer is offered every plate with either side up", () => {
  const plates = [
    create(BuildPlateSchema, { id: "1", type: "Smooth", printerId: "oak" }),
    create(BuildPlateSchema, {
      id: "2",
      type: "Smooth",
      name: "C",
      secondSide: "B",
      printerId: "ash",
    }),
  ];
  // Value and label are joined by a space, so the first entry starts with one: its value is empty.
  // Plate 1 is already on "oak", the printer asked for, and gets no "now on".
  expect(
    plateChoices(plates, "oak", nameOf).map(({ value, label }) => `${value} ${label}`),
  ).toEqual([
    " None recorded",
    "1:1 Smooth · first side up",
    "1:2 Smooth · second side up",
    "2:1 C · first side up (Smooth) · now on ASH",
    "2:2 C · B up (Smooth) · now on ASH",
    "add Add another build plate…",
  ]);
  expect(plates.map((plate) => whereWords(plate, nameOf))).toEqual([
    "On OAK, first side up",
    "On ASH, first side up",
  ]);
});

test("a choice names the plate and the side that is up", () => {
  const second = { id: "2", side: BuildPlateSide.SECOND };
  // The second side of plate 2 becomes "2:2" and is split at the colon again.
  expect(parseChoice(choiceOf(second))).toEqual(second);
  expect(parseChoice(choiceOf(undefined))).toEqual({ id: "", side: BuildPlateSide.UNSPECIFIED });
});

test("a plate on a printer is told with its type only when it has a name", () => {
  expect(onFull({ name: "C", type: "Smooth", sideName: "B" })).toBe("C · B up · Smooth");
  expect(onFull({ name: "", type: "Smooth", sideName: "" })).toBe("Smooth");
});
