// @vitest-environment jsdom
import { flushSync, mount, unmount } from "svelte";
import { expect, test } from "vitest";
import OnshapeRequests from "./OnshapeRequests.svelte";
import { onshapeQueue } from "./onshape-queue.svelte";

test("two kinds of request that go by the same words are held back side by side", () => {
  // Both entries also end at the same moment, so neither their words nor their time can tell them
  // apart.
  const until = Date.now() + 60_000;
  onshapeQueue.take({
    waiting: [],
    done: [],
    held: [
      { what: "A studio's parts", until },
      { what: "A studio's parts", until },
    ],
    burst: { done: 0, total: 0 },
    gapMs: 500,
  });
  onshapeQueue.open = true;
  const requests = mount(OnshapeRequests, { target: document.body });
  flushSync();
  // Splitting at two occurrences gives three pieces, so a length of 3 means that both are listed.
  expect(document.body.textContent?.split("A studio's parts")).toHaveLength(3);
  unmount(requests);
});
