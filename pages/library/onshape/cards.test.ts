/*
 * Tests how parts from Onshape become kinds, kinds become cards, and cards fall into groups. The
 * parts are built by hand with few fields, and the rest take the protocol's defaults, so each test
 * shows just what decides its outcome.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import {
  type OnshapePart,
  OnshapePartSchema,
  PartFilterSchema,
  RegistryState,
} from "../../../protocol";
import { folded, offered } from "./card-groups";
import { cardsOf } from "./cards";
import { factsOf, kindsByName, kindsOf, takenName, wayLabel } from "./kinds";

const part = (partId: string, more: MessageInitShape<typeof OnshapePartSchema> = {}) =>
  create(OnshapePartSchema, { documentId: "d", elementId: "e", partId, name: partId, ...more });
const item = (id: string, more = {}) => ({
  state: RegistryState.KNOWN,
  partId: id,
  versionMark: "V1",
  kind: "printed",
  ...more,
});
/**
 * Counted as in a studio, with no filters from the registry, so the standing ones apply.
 */
const cards = (...parts: OnshapePart[]) => cardsOf(kindsOf(parts, true), []);

test("a studio's copies are counted by name until it is known what copies what", () => {
  const hooks = [
    part("a", { name: "Hook", count: 0 }),
    part("b", { name: "Hook", sameAs: "a" }),
    part("c", { name: "Hook", sameAs: "c" }),
  ];
  const [byName] = kindsByName(hooks);
  // None of the three has a count above 0, yet they make 3: a part without a count is one part.
  expect([byName?.count, byName?.checking]).toEqual([3, true]);
  const kinds = kindsOf(hooks, true);
  // "b" copies "a", which makes 2; "c" names itself and so stands alone, though it is called the
  // same. Outside a studio the copies are not joined, which leaves three kinds.
  expect(kinds.map(({ count, checking }) => [count, checking])).toEqual([
    [2, false],
    [1, false],
  ]);
  expect(kindsOf(hooks, false)).toHaveLength(3);
  // What was ticked stays ticked.
  expect(cardsOf(kinds, [])[0]?.key).toBe(cardsOf(kindsByName(hooks), [])[0]?.key);
});

test("a part's configurations are ways of one card, its states are cards of their own", () => {
  const [knob, ...others] = cards(
    part("knob", { configuration: "6", variant: "6 mm" }),
    part("knob", {
      configuration: "8",
      registration: item("K", { variant: "Wide", name: "Grip" }),
    }),
    part("knob", { microversion: "m" }),
  );
  // The two configurations share a card, and the other microversion gets its own.
  expect(others).toHaveLength(1);
  // The registration of the second way is enough to name the whole card.
  expect([knob?.name, knob?.onshapeName]).toEqual(["Grip", "knob"]);
  expect(knob?.ways.map(wayLabel)).toEqual(["6 mm", "Wide"]);
  expect(knob?.ways.map(takenName)).toEqual(["knob · 6 mm", "knob"]);
});

test("what the part registry knows as one item is one card", () => {
  const three = (more: object, places = ["e", "e", "e"]) =>
    cards(
      ...places.map((elementId, i) =>
        part(`p${i}`, { elementId, count: 2, registration: item("R", more) }),
      ),
    ).map(({ places, ways }) => [places, ways[0].count]);
  // Three parts of 2 each are added up to 6.
  expect(three({})).toEqual([[3, 6]]);
  // One model of a thing that is bought, and the same thing in another model.
  expect(three({ kind: "bought" })).toEqual([[3, 2]]);
  // The two in the same element are one model and stay at 2; the part in the other element adds
  // its 2.
  expect(three({ kind: "bought" }, ["e", "e", "f"])).toEqual([[3, 4]]);
  expect(three({ state: RegistryState.CHANGED })).toHaveLength(3);
});

test("cards fall in the filters of the registry, or in the standing ones", () => {
  const { UNKNOWN, CHANGED } = RegistryState;
  const parts = [
    part("bolt", {
      standardContent: true,
      registration: { state: UNKNOWN, name: "x", kind: "cut" },
    }),
    part("sheet", { registration: item("S", { state: CHANGED, kind: "cut" }) }),
    part("hook", { registration: item("H", { facts: [{ key: "Walls", value: "4" }] }) }),
    part("new"),
  ];
  const all = cards(...parts);
  // The bolt's registration is of an unknown part, so its "cut" does not count and being standard
  // content makes it bought.
  expect(all.map(({ filters, fold }) => [filters, fold])).toEqual([
    [["bought"], "bought"],
    [["cut"], "cut"],
    [["printable"], ""],
    [[], ""],
  ]);
  expect(all.flatMap(({ ways }) => factsOf(ways[0]))).toEqual(["Walls: 4"]);
  const labels = (groups: ReturnType<typeof folded>) => groups.map(({ filter }) => filter.label);
  expect(labels(folded(all, []))).toEqual(["Bought hardware", "Cut from sheet"]);
  expect(labels(offered(all, []))).toEqual(["Printable"]);

  const sets = create(PartFilterSchema, { key: "sets", label: "In a set", offer: true });
  // Filters from the registry replace the standing ones, so the cards that were printable or cut
  // now fall in none.
  expect(cardsOf(kindsOf(parts, true), [sets]).flatMap(({ filters }) => filters)).toEqual([]);
});
