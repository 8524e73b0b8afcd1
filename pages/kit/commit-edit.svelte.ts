/** How long a committed text stays shown while its owner takes it over. */
const SETTLE_MS = 1500;

interface Owner {
  value: string;
  delay: number;
  commit: (text: string) => void;
}

/** The text of a field that hands over what was typed after a pause, on Enter or on leaving. */
export class CommitEdit {
  /** What the field shows in place of its owner's value, while it has a reason to. */
  #held = $state<string>();
  #owner: () => Owner;
  #editing = false;
  #focused = false;
  #pause: ReturnType<typeof setTimeout> | undefined;
  #settle: ReturnType<typeof setTimeout> | undefined;

  constructor(owner: () => Owner) {
    this.#owner = owner;
  }

  get text(): string {
    return this.#held ?? this.#owner().value;
  }

  type(text: string): void {
    this.#held = text;
    this.#editing = true;
    clearTimeout(this.#pause);
    const { delay } = this.#owner();
    if (delay < Number.POSITIVE_INFINITY) this.#pause = setTimeout(() => this.commit(), delay);
  }

  focus(): void {
    this.#focused = true;
    this.#held = this.text;
  }

  blur(): void {
    this.#focused = false;
    this.commit();
    this.#rest();
  }

  commit(): void {
    clearTimeout(this.#pause);
    if (!this.#editing) return;
    this.#editing = false;
    const text = this.text;
    const owner = this.#owner();
    if (text === owner.value) return;
    clearTimeout(this.#settle);
    this.#settle = setTimeout(() => {
      this.#settle = undefined;
      this.#rest();
    }, SETTLE_MS);
    owner.commit(text);
  }

  /** Takes typed text back; says whether there was any. */
  revert(): boolean {
    if (!this.#editing) return false;
    clearTimeout(this.#pause);
    this.#editing = false;
    this.#held = this.#owner().value;
    return true;
  }

  /** The field goes, or turns to another thing: what was typed is still for the old one. */
  end(): void {
    this.commit();
    clearTimeout(this.#settle);
    this.#settle = undefined;
    this.#held = undefined;
  }

  #rest(): void {
    if (!this.#editing && !this.#focused && this.#settle === undefined) this.#held = undefined;
  }
}
