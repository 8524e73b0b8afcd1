// @vitest-environment jsdom
import { ConnectError } from "@connectrpc/connect";
import { expect, test } from "vitest";
import { type Entry, type GetEntryResponse, LibraryService, TagService } from "../../../protocol";
import { serve } from "../../server/fake-server";
import { slotFor } from "../../server/slot.svelte";
import { library } from "../../server/transport";
import { ENTRIES, partKey, parts, tagParts } from "./parts";

test("parts are tagged by one call, at once in the list and in each record", async () => {
  // One part has the tag in another case and the other has no tags, so both ways of merging are
  // covered.
  const entries = [{ id: "a", tags: ["Red"] }, { id: "b" }];
  let calls = 0;
  serve((router) => {
    router.service(LibraryService, {
      listEntries: () => ({ entries }),
      getEntry: () => ({ entry: entries[0] }),
    });
    router.service(TagService, {
      changeTags() {
        calls++;
        throw new ConnectError("no");
      },
    });
  });
  const list = slotFor<Entry[]>(ENTRIES);
  const record = slotFor<GetEntryResponse>(partKey("a"));
  await list.request(parts.load);
  await record.request(() => library.getEntry({ id: "a" }));
  const tags = () => [...(list.data ?? []), record.data?.entry].map((entry) => entry?.tags);
  // Not awaited, so that the next check sees the tags before the server has answered. "red" does
  // not double the "Red" that is there.
  const refused = tagParts(["a", "b"], ["red", "new"], []);
  expect(tags()).toEqual([
    ["Red", "new"],
    ["red", "new"],
    ["Red", "new"],
  ]);
  // The refusal reaches the caller, and both the list and the record return to what the server
  // gave. Three places are looked at, yet one call was made.
  await expect(refused).rejects.toThrow("no");
  expect([tags(), calls]).toEqual([[["Red"], [], ["Red"]], 1]);
});
