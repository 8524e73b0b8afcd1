/*
 * Checks both directions of the translation between the app's plates and the engine's records.
 * Going out, plates are compared after a trip through JSON, so absent values must vanish entirely.
 * Coming back, a layout's answer is merged into the known plates, and untouched ones must keep
 * their identity.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { checkedBed, engineBed } from "../../../engine/bed-records";
import { BedItemSchema, BedSchema, BedState, RegistryState } from "../../../protocol";
import { back } from "./from-engine";
import { meshOf, rememberMesh } from "./meshes";

const item = create(BedItemSchema, {
  id: "item",
  entryId: "entry",
  name: "Hook.stl",
  rotation: {},
  registration: { state: RegistryState.KNOWN, versionMark: "V2" },
  textMarks: [{ id: "t", text: "Left" }],
});
const bare = create(BedSchema, { id: "bed", state: BedState.QUEUED, items: [item] });

/** As it crosses to the worker. */
const sent = (value: unknown) => JSON.parse(JSON.stringify(value));

test("what is not there is left out of what the engine is told", () => {
  // The part's record names no mesh, so the hash remembered here is what gets sent.
  rememberMesh("item", "hash");
  // The rotation of all zeros is left out, and a plate without a size of its own counts as 256 by
  // 256.
  expect(sent(engineBed(bare, false, meshOf))).toEqual({
    id: "bed",
    room: { w: 256, h: 256, several: false },
    held: false,
    items: [
      {
        id: "item",
        part: "entry",
        mesh: "hash",
        name: "Hook.stl",
        marks: {
          ...{ engrave: false, uid: "", text: "", choice: 0, depth: 0 },
          version: { text: "V2", apart: false },
          textMarks: [{ id: "t", text: "Left" }],
        },
      },
    ],
  });
  // With the pool flag even a queued plate counts as held.
  expect(engineBed(bare, true).held).toBe(true);
  const { plate } = create(BedSchema, { plate: { width: 180, depth: 150, brim: 2.5 } });
  expect(engineBed({ ...bare, plate })).toMatchObject({ room: { w: 180, h: 150 }, brim: 2.5 });
  const shown = { id: "bed", width: 180, depth: 150, keepOut: [], gap: 0, items: [] };
  // A height of 0 sets no limit, so z is absent.
  expect(sent(checkedBed({ ...shown, height: 0 })).room).toEqual({ w: 180, h: 150, keepOut: [] });
  expect(checkedBed({ ...shown, height: 200 }).room.z).toBe(200);
});

test("a layout's answer becomes plates, and what it left alone stays the same record", () => {
  const still = create(BedSchema, {
    id: "still",
    name: "Hooks",
    items: [create(BedItemSchema, { id: "still item", placement: { x: 1, y: 2 } })],
  });
  // Yaw 0 and a turn with W 1 change nothing, so the part compares equal and its record survives.
  const asItWas = { place: { x: 1, y: 2, yaw: 0 }, rotation: { X: 0, Y: 0, Z: 0, W: 1 } };
  const stays = { id: "still", items: [{ id: "still item", ...asItWas }] };
  const moved = {
    id: "item",
    place: { x: 5, y: 6, yaw: 90 },
    rotation: { X: 1, Y: 0, Z: 0, W: 0 },
  };
  // The unknown plate is built like "still" and receives the part from "bed", which the answer
  // omits and which therefore disappears. The unknown part is skipped.
  const [first, second, ...others] = back(
    [stays, { id: "engine's own", like: "still", items: [moved, { id: "unheard of" }] }],
    [still, bare],
  );
  expect(others).toEqual([]);
  expect(first).toBe(still);
  expect(second).toMatchObject({ title: "Hooks", state: BedState.HELD, stale: true });
  // The engine's name for a new plate is not kept; it gets 12 hex digits.
  expect(second?.id).toMatch(/^[0-9a-f]{12}$/);
  expect(second?.items).toMatchObject([
    { ...item, placement: { x: 5, y: 6, yawDegrees: 90 }, rotation: { x: 1, w: 0 } },
  ]);
});
