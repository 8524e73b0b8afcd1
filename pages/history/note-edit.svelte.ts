import { untrack } from "svelte";

/** By print: notes whose page was left before they were saved. */
const unsaved = new Map<string, string>();

/** A print's note as it is typed, while the server may change the one it has. */
export class NoteEdit {
  text = $state("");
  /** The note as the server last had it. */
  saved = $state("");

  constructor(jobId: string, said: () => string) {
    $effect.pre(() => {
      const note = said();
      untrack(() => this.#take(note));
    });
    this.text = unsaved.get(jobId) ?? this.text;
    $effect(() => () => {
      if (this.changed) unsaved.set(jobId, this.text);
      else unsaved.delete(jobId);
    });
  }

  get changed(): boolean {
    return this.text !== this.saved;
  }

  /** Sends what is typed now; what is typed meanwhile is still to be saved. */
  async save(send: (note: string) => Promise<unknown>): Promise<void> {
    if (!this.changed) return;
    const { text } = this;
    await send(text);
    this.saved = text;
  }

  #take(note: string): void {
    if (!this.changed) this.text = note;
    this.saved = note;
  }
}
