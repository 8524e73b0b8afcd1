import { message } from "../data/formats";
import { ChosenPlates } from "./chosen-plates.svelte";
import { Edits } from "./edits";
import { Incoming } from "./incoming.svelte";
import { Layouts } from "./layouts.svelte";
import { Marks } from "./marks/marks.svelte";

/**
 * A bed as it is edited, with the beds opened together with it. What is done to it is done in the
 * order asked and shows at once: its promise ends then, and fails with why it could not be done.
 */
export class Editor extends ChosenPlates {
  readonly edits = new Edits(this, this);
  readonly layouts = new Layouts(this, this, this.queueView);
  readonly incoming = new Incoming(this, this, this.layouts);
  readonly marks = new Marks(this, this.edits);

  override async load(): Promise<void> {
    await super.load();
    this.layouts.warm();
    try {
      await this.layouts.placeLoose();
    } catch (failure) {
      this.error = message(failure);
    }
  }

  protected override async saved(): Promise<void> {
    try {
      await this.queueView.settleQueue();
    } catch (failure) {
      this.refused = message(failure);
    }
  }
}
