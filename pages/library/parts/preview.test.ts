// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { partOf } from "../../view3d/on-demand";
import { Preview } from "./preview.svelte";

vi.mock("../../view3d/on-demand", () => ({ partOf: vi.fn() }));

test("a part's mesh is read when its hash changes, and no more than that", async () => {
  // Holds the resolver of each read by hash, so the test decides which answer comes first.
  const answers = new Map<string, (mesh: unknown) => void>();
  const read = vi
    .mocked(partOf)
    .mockImplementation(
      (sha256) => new Promise((resolve) => answers.set(sha256, resolve as () => void)),
    );
  const preview = new Preview();
  const first = preview.show("a");
  const second = preview.show("b");
  // The newer mesh answers first; the late answer for "a" must not replace it.
  answers.get("b")?.("mesh b");
  answers.get("a")?.("mesh a");
  // Asking again for the hash on show starts no read, hence two calls in all.
  await Promise.all([first, second, preview.show("b")]);
  expect([preview.part, preview.reading, read.mock.calls.length]).toEqual(["mesh b", false, 2]);

  // Fails only once, so the retry below gets the held kind of answer again.
  read.mockRejectedValueOnce(new Error("The drive is gone"));
  await preview.show("c");
  expect([preview.part, preview.problem]).toEqual([undefined, "The drive is gone"]);
  const again = preview.retry();
  answers.get("c")?.("mesh c");
  await again;
  expect([preview.part, preview.problem]).toEqual(["mesh c", ""]);
});
