/*
 * Checks channel names, typed addresses, pairing codes and file endings by setting inputs beside
 * the answers expected of them. In the address and code cases an empty text means that the input
 * is refused.
 */
import { expect, test } from "vitest";
import { joinCode, quarnAddress } from "./address";
import { channels, messages, pushes, requests } from "./channels";
import { isOpenable, isPartFile, stripExt } from "./file-names";

test("every operation has a channel of its own, named after it", () => {
  // A hyphen goes before each capital, which is then lowered: openWindow needs quarn:open-window.
  const kebab = (name: string) => name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
  for (const [name, channel] of Object.entries(channels)) {
    expect(channel).toBe(`quarn:${kebab(name)}`);
  }
  // Names are gathered table by table, so one that stands in two tables counts twice and makes the
  // sum too large.
  const all = [requests, messages, pushes].flatMap((table) => Object.keys(table));
  expect(all).toHaveLength(Object.keys(channels).length);
});

// Port 80 vanishes as http's own, like 443 for https. 99999 has the five digits allowed, but URL
// takes no port above 65535.
test.each([
  ["192.168.1.20", "http://192.168.1.20:7850"],
  [" workshop.local:9000/quarn/ ", "http://workshop.local:9000/quarn"],
  ["192.168.1.20:80", "http://192.168.1.20"],
  ["[fe80::1]", "http://[fe80::1]:7850"],
  ["HTTPS://Quarn.Example:443/a//?x=1#y", "https://quarn.example/a"],
  ["ftp://quarn.example", ""],
  ["someone@192.168.1.20", ""],
  ["192.168.1.20:99999", ""],
  ["two words", ""],
  ["", ""],
])("the typed address %j is %j", (typed, address) => {
  expect(quarnAddress(typed)).toBe(address);
});

test("a pairing code may be typed with blanks and hyphens", () => {
  expect(["123 456", " 123-456", "12345", "12345a"].map(joinCode)).toEqual([
    "123456",
    "123456",
    "",
    "",
  ]);
});

test("a sliced file is neither a part nor opened", () => {
  // The bare "stl" has no dot, so it is a name without an ending.
  const names = ["Box.STL", "/a/b.gcode.3mf", "b.3mf", "c.zip", "d.scad", "notes.txt", "stl"];
  expect(names.filter(isPartFile)).toEqual(["Box.STL", "b.3mf"]);
  expect(names.filter(isOpenable)).toEqual(["Box.STL", "b.3mf", "c.zip", "d.scad"]);
});

test("a name loses its last ending only, and with it what makes a file a sliced one", () => {
  expect(["a.gcode.3MF", "a.gcode", "a.stl.step"].map(stripExt)).toEqual(["a", "a.gcode", "a.stl"]);
});
