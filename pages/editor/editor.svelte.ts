import type { Bed, Target } from "../../protocol";
import { message } from "../data/formats";
import { live } from "../server/live.svelte";
import { beds, folders } from "../server/transport";
import { Marks } from "./marks/marks.svelte";
import { PartEditor } from "./part-editor.svelte";
import { type SettingsChoice, withChoice } from "./settings-choice";
import { timed } from "./timed";

/**
 * A bed as it is edited, with the beds opened together with it. What is done to it is done in the
 * order asked and shows at once: its promise ends then, and fails with why it could not be done.
 */
export class Editor extends PartEditor {
  readonly marks = new Marks(this, this);

  /** Names the plate open, or another one. */
  async rename(name: string, bedId = this.id): Promise<void> {
    if (!this.holds(bedId)) await this.load();
    if (!this.holds(bedId)) throw new Error(this.error || "This bed is gone");
    await this.act("", (plates) =>
      plates.map((plate) =>
        plate.id === bedId ? { ...plate, name, title: name || plate.title } : plate,
      ),
    );
  }

  /** Gives the plates acted on the settings that were chosen, and only those, or other printers. */
  settings({ chosen, target }: { chosen?: SettingsChoice; target?: Target }): Promise<void> {
    const { acting } = this;
    const run = (plates: Bed[]) =>
      plates.map((plate) => {
        if (!acting.includes(plate.id)) return plate;
        const aimed = target ? { ...plate, target } : plate;
        return chosen ? withChoice(aimed, chosen, live.catalog) : aimed;
      });
    return timed("option", () => this.act("", run));
  }

  deletePlate(id: string): Promise<void> {
    let known: Set<string> | undefined;
    return this.act("deleted a plate", (plates) =>
      plates.flatMap((plate) => {
        if (plate.id !== id) return plate;
        known ??= new Set(plate.items.map((item) => item.id));
        // Parts that others put on it meanwhile were not meant.
        const items = plate.items.filter((item) => !known?.has(item.id));
        return items.length > 0 ? { ...plate, items } : [];
      }),
    );
  }

  /** Moves other beds into the folder of the plate open, where they become plates beside it. */
  async addPlates(bedIds: string[]): Promise<void> {
    const toFolderId = this.bed?.folderId;
    if (!toFolderId)
      throw new Error(
        "A bed at the top has no folder to add plates to: move it into a folder first",
      );
    await this.allSaved();
    await folders.move({ bedIds, toFolderId });
    await this.load();
  }

  /** Gives a new bed that holds what the plate open holds. */
  async copy(): Promise<Bed | undefined> {
    const { id: bedId } = this;
    await this.allSaved();
    return (await beds.copyBed({ bedId })).bed;
  }

  protected override async saved(): Promise<void> {
    try {
      await this.queueView.settleQueue();
    } catch (failure) {
      this.refused = message(failure);
    }
  }
}
