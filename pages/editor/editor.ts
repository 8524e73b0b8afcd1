import type { UnsavedWork } from "../../bridge/records";
import { BedDocument } from "./document/bed-document.svelte";
import { Edits } from "./edits/edits";
import { Incoming } from "./incoming.svelte";
import { Layouts } from "./layouts.svelte";
import { Marks } from "./marks/marks.svelte";
import { QueueView } from "./queue/queue-view.svelte";
import { Selection } from "./selection.svelte";

/** A bed as it is edited, with the beds opened together with it: what is done there, and by whom. */
export class Editor {
  /** The plates, which edits change, show and save. */
  readonly document: BedDocument;
  /** The plates as they stand in the queue. */
  readonly queueView: QueueView;
  /** The plates and parts that are open and chosen. */
  readonly selection: Selection;
  /** What is done to parts and plates without a layout. */
  readonly edits: Edits;
  /** What is done by the layout engine. */
  readonly layouts: Layouts;
  /** New parts. */
  readonly incoming: Incoming;
  /** What is cut into parts. */
  readonly marks: Marks;

  constructor(id: string, view: readonly string[] = []) {
    // Once the plates are read, what lies loose is placed; that is saved as any edit is; and when all
    // is saved, parts that cannot print where they were laid find new room. After both, the queue is settled.
    this.document = new BedDocument(id, view, {
      loaded: async () => {
        this.selection.loaded();
        this.layouts.warm();
        await this.layouts.placeLoose();
        await this.queueView.settleQueue();
      },
      changed: (did) => {
        if (did) this.queueView.planPrints(did);
        this.selection.stayInQueue();
      },
      saved: async (redone) => {
        if (redone || this.layouts.hasGrown) await this.layouts.placeMisplaced();
        await this.queueView.settleQueue();
      },
    });
    this.queueView = new QueueView(this.document);
    this.selection = new Selection(this.document, this.queueView);
    this.edits = new Edits(this.document);
    this.layouts = new Layouts(this.document, this.queueView);
    this.incoming = new Incoming(this.document, this.selection, this.layouts);
    this.marks = new Marks(this.document, this.edits);
  }

  /** Takes the last step back; a mark that this puts elsewhere is in hand no more. */
  undo(): Promise<void> {
    this.marks.placed.editing = undefined;
    return this.document.undo();
  }

  /** What the server does not have yet. */
  get unsaved(): UnsavedWork {
    if (this.document.unsaved || this.queueView.owes) return "edits";
    return this.incoming.coming.length > 0 ? "parts" : "";
  }
}
