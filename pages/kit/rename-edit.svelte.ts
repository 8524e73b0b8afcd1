/** A name that can be changed in place. */
export interface Rename {
  /** What the name belongs to, an id say: an open edit ends when this changes. */
  of: unknown;
  value: string;
  placeholder?: string;
  onchange: (name: string) => unknown;
}

let current: RenameEdit | undefined;

/** Ends the rename that is open anywhere on the page, keeping what was typed. */
export function endRename(): void {
  current?.end(true);
}

/** A toolbar's edit of its title. It renames what it began with, whatever is shown meanwhile. */
export class RenameEdit {
  text = $state("");
  #begun = $state.raw<Rename>();
  #changed: (rename: Rename, name: string) => void;

  constructor(changed: (rename: Rename, name: string) => void) {
    this.#changed = changed;
  }

  get open(): boolean {
    return this.#begun !== undefined;
  }

  begin(rename: Rename): void {
    endRename();
    this.#begun = rename;
    this.text = rename.value;
    current = this;
  }

  /** A second ending, the field losing the focus after Enter, does nothing. */
  end(keep: boolean): void {
    const rename = this.#begun;
    if (!rename) return;
    this.#begun = undefined;
    current = undefined;
    const name = this.text.trim();
    if (keep && name !== rename.value) this.#changed(rename, name);
  }
}
