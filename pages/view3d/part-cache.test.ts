/*
 * Drives the part cache through a stubbed `fetch`, and `Recent` directly with small bounds. The
 * first two tests share the module's cache, so each uses names that the other has not read.
 */
import { expect, test, vi } from "vitest";
import { block, stlOf } from "../../geometry/test-stl";
import { KEEP, keepShown, partNow, partOf, takeBytes } from "./part-cache";
import { Recent } from "./recent";

test("a mesh is fetched once for all, and what is shown outlives the rest", async () => {
  const fetched = vi.fn(async (_: string) => new Response(stlOf(block([0, 0, 0], [1, 1, 1]))));
  vi.stubGlobal("fetch", fetched);
  expect(partOf("a")).toBe(partOf("a"));
  const [a, b] = [await partOf("a"), await partOf("b")];
  expect([partNow("a"), partNow("c")]).toEqual([a, undefined]);
  // Both of the layout engine's workers get it too, whoever asks first.
  for (const sha256 of ["a", "c", "a", "c"]) await takeBytes(sha256);
  // Needs no fourth fetch: "c" was taken twice, but its bytes stay until its mesh has been asked
  // for too.
  await partOf("c");
  expect(fetched).toHaveBeenCalledTimes(3);

  const released = vi.fn();
  b.geometry.addEventListener("dispose", released);
  const end = keepShown((geometry) => geometry === a.geometry);
  // With a, b and c held, these make 67 against a limit of 64. "a" is passed over as shown, so b,
  // c and "more 0" go.
  for (let i = 0; i < KEEP; i++) await partOf(`more ${i}`);
  expect([partNow("a"), partNow("b")]).toEqual([a, undefined]);
  expect(released).toHaveBeenCalledOnce();
  end();
  // Ending the hold drops nothing by itself; the next `put` trims, and "a" is still the oldest.
  await partOf("last");
  expect(partNow("a")).toBeUndefined();
});

test("a failed read is tried again", async () => {
  vi.stubGlobal("fetch", async () => new Response("", { status: 500 }));
  await expect(partOf("x")).rejects.toThrow("could not fetch the file (500)");
  vi.stubGlobal("fetch", async () => new Response(stlOf([])));
  expect((await partOf("x")).triangles).toBe(0);
});

test("what is too much goes, the oldest first, but never the newest", async () => {
  const gone: string[] = [];
  const recent = new Recent<string>({
    number: 9,
    bytes: 10,
    sizeOf: ({ length }) => length,
    gone: (value) => gone.push(value),
  });
  for (const value of ["1234", "abcd", "xyz", "something long"])
    await recent.put(value, Promise.resolve(value));
  // 4 + 4 + 3 = 11 exceeds 10, so "1234" goes; the last has 14, so the other two go and it stays,
  // though over the bound.
  expect(gone).toEqual(["1234", "abcd", "xyz"]);
  expect(recent.now("something long")).toBeDefined();
});
