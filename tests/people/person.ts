/*
 * Drives one editor through random edits and keeps `added`, `removed` and the stray parts of
 * due.ts in step with them. `edit` draws a kind of edit and starts it; whatever goes through
 * `document.act` passes the wrapper that the constructor sets, which compares the plates before
 * and after each run. The draws come from one seeded generator shared by all callers, so an extra
 * draw anywhere shifts all later ones.
 */
import { create } from "@bufbuild/protobuf";
import { vi } from "vitest";
import { Editor } from "../../pages/editor/editor";
import { BedItemSchema } from "../../protocol";
import { libraryOf } from "../../quarn/library/library";
import { added, note, noteArrival, removed, thingsOn } from "./due";
import { oneOf, random } from "./play";
import type { UnreliableQuarn } from "./unreliable-quarn";

/** Edits as a person does, and remembers what they removed. */
export class Person {
  /**
   * Counted up and not set back, so one person's names differ: "b 1", then "b 2" for a bed "b".
   * `noteArrival` takes the word before the space as the plate that was meant.
   */
  parts = 0;
  readonly editor: Editor;
  readonly document: Editor["document"];
  readonly #quarn: UnreliableQuarn;

  constructor(quarn: UnreliableQuarn, bed: string, view: readonly string[] = []) {
    this.#quarn = quarn;
    this.editor = new Editor(bed, view);
    this.document = this.editor.document;
    // Bound before the spy stands in its place; else the wrapper would call itself.
    const act = this.document.act.bind(this.document);
    vi.spyOn(this.document, "act").mockImplementation((what, run, overtaken) => {
      // Lies outside `noted`, so that it gathers over repeated runs of one edit and the check for
      // being overtaken can read it.
      const brought = new Set<string>();
      const noted: typeof run = async (plates) => {
        const after = await run(plates);
        // An empty plate is not kept for a bed of which others have left nothing.
        if (plates.length === 0) for (const id of brought) removed.add(id);
        const there = new Set(thingsOn(plates));
        for (const id of thingsOn(after)) if (!there.has(id)) brought.add(id);
        note(plates, after);
        // A digit has to follow, so "added 2 …" is looked at and "added a plate" is not.
        if (/^(pasted|added) \d/.test(what)) noteArrival(plates, after);
        const isNew = (id: string) => !plates.some((plate) => plate.id === id);
        // `note` skips new plates without parts, so an empty plate made on purpose is entered
        // here.
        if (what === "added a plate")
          for (const { id } of after.filter((plate) => isNew(plate.id))) added.add(id);
        return after;
      };
      return act(what, noted, (plates) => {
        const why = overtaken?.(plates) ?? "";
        // New parts go no further when others have deleted the plate that they were for.
        if (why) for (const id of brought) removed.add(id);
        return why;
      });
    });
  }

  /** `kinds` leaves out the last ones, which undo does not take back. */
  async edit(kinds = 19): Promise<unknown> {
    const { document, editor } = this;
    const plate = oneOf(document.plates)?.id ?? "";
    const parts = document.plates.flatMap(({ items }) => items.map(({ id }) => id));
    const part = oneOf(parts) ?? "";
    if (parts.length > 60) return editor.edits.remove(parts.filter(() => random(2) > 0));
    // With 19 the draw is 0 to 18: paste has three chances (0 to 2), undo two (17 and 18).
    switch (random(kinds)) {
      case 0:
      case 1:
      case 2:
        return editor.incoming.paste(
          document.id,
          Array.from({ length: 1 + random(2) }, () => {
            const name = `${document.id} ${++this.parts}`;
            return { item: create(BedItemSchema, { name, engrave: true }), mesh: "", ownId: false };
          }),
        );
      case 3:
      case 4:
      case 5:
        return editor.edits.move(
          new Map([[part, { bed: plate, x: random(200), y: random(200), yaw: random(4) * 90 }]]),
        );
      case 6:
        return editor.edits.remove([part]);
      case 7:
        return editor.edits.createPlate(document.id);
      case 8:
        return document.plates.length > 2
          ? editor.edits.deletePlate(plate)
          : editor.incoming.duplicate([part]);
      case 9:
        return random(2) > 0 ? editor.layouts.arrangeAll() : editor.layouts.arrange([document.id]);
      case 10:
        return editor.layouts.orient([], [part]);
      case 11:
        return editor.edits.settings([document.id], { chosen: { infillPercent: 5 * random(10) } });
      case 12:
        // Some of them are taken, and refused.
        return editor.marks.uidIs(part, `lamp-${random(6)}`);
      case 13: {
        const name = `${document.id} ${++this.parts}`;
        // `now` is read at each use, since a restart puts another quarn there.
        const { id } = libraryOf(this.#quarn.now).add({ name }, {});
        return editor.incoming.onto(document.id).addEntries([{ id, name }], 1 + random(2));
      }
      case 14: {
        // With no versions `oneOf` looks up index NaN and gives undefined, so nothing is done.
        const version = oneOf(document.versions.slice(0, 5));
        return version && document.goBack(version.number);
      }
      case 15:
        return editor.queueView.queue([document.id], random(2) > 0);
      case 16:
        return document.redo();
      default:
        return document.undo();
    }
  }
}
