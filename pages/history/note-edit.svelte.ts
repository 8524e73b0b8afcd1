import { untrack } from "svelte";
import { forget, recall, remember } from "../data/page-storage";

/**
 * A print's note as it is typed, while the server may change the one it has. Until it is saved it
 * outlives its page, and the application.
 */
export class NoteEdit {
  text = $state("");
  /** The note as the server last had it. */
  saved = $state("");
  readonly #key: string;

  constructor(jobId: string, said: () => string) {
    $effect.pre(() => {
      const note = said();
      untrack(() => this.#take(note));
    });
    this.#key = `quarn.note.${jobId}`;
    this.text = recall(this.#key) ?? this.text;
    $effect(() => {
      if (this.changed) remember(this.#key, this.text);
      else forget(this.#key);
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
    // Its page may be gone, with all that followed what is typed there.
    if (recall(this.#key) === text) forget(this.#key);
  }

  #take(note: string): void {
    if (!this.changed) this.text = note;
    this.saved = note;
  }
}
