/*
 * Brings files or Onshape parts into the library as batches, which stay listed in `coming` while
 * they are under way. Both ways in lead to `bring`, which also holds the batch as unsaved work
 * until it ends.
 */
import { holdWork } from "../data/unsaved-work";
import { eachFile, filePart, onshapeParts } from "../incoming/asked-parts";
import { type AskedPart, Bringing, type Lot, lotName } from "../incoming/bringing.svelte";
import type { ChosenPart, PartsTarget } from "../incoming/parts-target";

/** Brings parts into the library alone. */
export class Shelf implements PartsTarget {
  readonly into = "the library";
  readonly added = "In the library";
  readonly counts = false;
  coming = $state.raw<Bringing[]>([]);

  addFiles(paths: string[]): Promise<void> {
    return eachFile(paths, (path, name, lot) =>
      this.bring(async () => [{ part: await filePart(path), name }], name, lot),
    );
  }

  addOnshape(refs: ChosenPart[]): Promise<void> {
    // Copies chosen elsewhere are left out, as the library takes a part just once.
    const once = refs.map(({ ref, name }) => ({ ref, name }));
    return this.bring(async () => onshapeParts(once), lotName(refs));
  }

  async bring(ask: () => Promise<AskedPart[]>, name: string, lot?: Lot): Promise<void> {
    const batch = new Bringing(name, lot);
    this.coming = [...this.coming, batch];
    holdWork(batch, "parts");
    try {
      await batch.bring(await batch.ready(ask()));
      const failure = batch.failure("in the library");
      // Thrown only after the whole batch has run, so parts that succeeded stay in.
      if (failure) throw failure;
    } finally {
      // Runs on failure and cancelling too, else the batch would stay listed and held.
      this.coming = this.coming.filter((other) => other !== batch);
      holdWork(batch, "");
    }
  }
}

export const shelf = new Shelf();
