import type { FileItem } from "./items";

/** The change of one item's name, in its place. */
export class Renaming {
  /** The item whose name is being typed. */
  id = $state<string>();
  draft = $state("");
  readonly #taken: (id: string, name: string) => void;

  /** `taken` is told of the name that was typed. */
  constructor(taken: (id: string, name: string) => void) {
    this.#taken = taken;
  }

  begin({ id, name }: FileItem): void {
    this.commit();
    this.id = id;
    this.draft = name;
  }

  /** A field that goes loses the focus and commits once more: then nothing is being renamed. */
  commit(): void {
    const { id } = this;
    if (id === undefined) return;
    this.id = undefined;
    this.#taken(id, this.draft.trim());
  }

  /** Drops what was typed. */
  cancel(): void {
    this.id = undefined;
  }
}
