// @vitest-environment jsdom
import { create, fromBinary, toBinary } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { type Bed, BedSchema, BedService, ListBedsResponseSchema } from "../../protocol";
import { serve } from "./fake-server";
import { decodeList, encodeList, readList } from "./long-lists";

const bed = (id: string, title = "") =>
  create(BedSchema, { id, title, items: [{ id: `${id}/1` }] });
const answer = (beds: Bed[]) =>
  toBinary(ListBedsResponseSchema, create(ListBedsResponseSchema, { beds }));

test("a list is written as the server answers it, with what this version does not know", async () => {
  // `decodeList` must carry field 900 along as unknown, or the bytes written back would come out
  // shorter than those read.
  const newer = { ...bed("a"), $unknown: [{ no: 900, wireType: 0, data: Uint8Array.of(7) }] };
  const bytes = answer([newer, bed("b", "Clips")]);
  const list = await decodeList(BedSchema, bytes);
  expect(list).toEqual(fromBinary(ListBedsResponseSchema, bytes).beds);
  expect(encodeList(BedSchema, list)).toEqual(bytes);
  const [first, second] = list as [Bed, Bed];
  // The spread makes a new object for which `bytesOf` remembers nothing, so it is encoded afresh,
  // while `second` still goes out with the bytes it came in.
  const renamed = [{ ...first, title: "Hooks" }, second];
  expect(encodeList(BedSchema, renamed)).toEqual(answer(renamed));
});

test("a list that comes again is made of the records known, wherever they are now", async () => {
  let beds = [bed("a"), bed("b"), bed("c")];
  serve((router) => router.rpc(BedService.method.listBeds, () => ({ beds })));
  const read = (known?: Bed[]) => readList(BedService.method.listBeds, {}, BedSchema, known);
  const was = await read();
  beds = [bed("new"), bed("a"), bed("b", "Clips")];
  const now = await read(was);
  expect(now).toEqual(beds);
  // Records are matched by id, not by place: "a" moved from 0 to 1 with equal bytes, so `decode`
  // returns the known object.
  expect(now[1]).toBe(was[0]);
  // The new title makes the bytes of "b" differ, so it is decoded again, but `keep` must hand on
  // the unchanged items.
  expect(now[2]?.items).toBe(was[1]?.items);
});
