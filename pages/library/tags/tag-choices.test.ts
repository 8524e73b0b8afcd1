/*
 * Checks both ways between a filter and the choices of a list: tagChoices turns a filter into
 * options and prefixed values, and filterOf turns such values back.
 */
import { expect, test } from "vitest";
import { noFilter, type TagFilter } from "../../data/tags";
import { filterOf, tagChoices } from "./tag-choices";

/**
 * "Clip" and "clip" count as one tag, shown in the first spelling with 2 parts. The empty
 * `addedBy` adds no person.
 */
const things = [
  { tags: ["Clip", "pla"], addedBy: "Ann" },
  { tags: ["clip"], addedBy: "" },
];
const choices = (filter: TagFilter) => tagChoices(things, filter, ["part", "parts"]);

test("words in use are chosen as they are written there, others stay and say so", () => {
  const { options, value } = choices({ tags: ["PLA", "old"], by: "Bob" });
  expect(options.map(({ label, detail, group }) => `${group}: ${label}, ${detail}`)).toEqual([
    "Tags: Clip, 2 parts",
    "Tags: pla, 1 part",
    "Tags: old, none now",
    "Added by: by Ann, 1 part",
    "Added by: by Bob, none now",
  ]);
  expect(value).toEqual(["tag:pla", "tag:old", "by:Bob"]);
  expect(tagChoices([], noFilter, ["part", "parts"]).options).toEqual([]);
});

test("a second person takes the first one's place", () => {
  const { value } = choices({ tags: ["pla"], by: "Ann" });
  // `value` holds Ann, so of the two people Bob is the one not chosen before, and he stays.
  expect(filterOf([...value, "by:Bob"], value)).toEqual({ tags: ["pla"], by: "Bob" });
  expect(filterOf(["tag:pla"], value)).toEqual({ tags: ["pla"], by: "" });
});
