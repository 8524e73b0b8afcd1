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
  /** The server's note that the person's own words were begun with. */
  #begun = $state("");
  #sent = "";
  readonly #key: string;

  constructor(jobId: string, said: () => string) {
    $effect.pre(() => {
      const note = said();
      untrack(() => this.#take(note));
    });
    this.#key = `quarn.note.${jobId}`;
    this.text = recall(this.#key) ?? this.text;
    this.#begun = recall(this.#begunKey) ?? this.#begun;
    $effect(() => {
      if (this.changed) {
        remember(this.#key, this.text);
        remember(this.#begunKey, this.#begun);
      } else this.#forget();
    });
  }

  get changed(): boolean {
    return this.text !== this.saved;
  }

  /** What somebody else saved since, and saving would replace. */
  get theirs(): string | undefined {
    return this.changed && this.saved !== this.#begun ? this.saved : undefined;
  }

  /** Sends what is typed now; what is typed meanwhile is still to be saved. */
  async save(send: (note: string) => Promise<unknown>): Promise<void> {
    if (!this.changed) return;
    const { text } = this;
    this.#sent = text;
    await send(text);
    this.saved = text;
    this.#begun = text;
    // Its page may be gone, with all that followed what is typed there.
    if (recall(this.#key) === text) this.#forget();
  }

  #take(note: string): void {
    if (!this.changed) this.text = note;
    // A note that is being saved may be read before the answer has come.
    if (this.text === note || this.#sent === note) this.#begun = note;
    this.saved = note;
  }

  get #begunKey(): string {
    return `${this.#key}.begun`;
  }

  #forget(): void {
    forget(this.#key);
    forget(this.#begunKey);
  }
}
