import { type Choice, sections, stepped } from "./search-choices";

/** What a search list shows and which of its rows is lit, while it is open. */
export class SearchList {
  query = $state("");
  /** The value of the row that Enter chooses. */
  lit = $state<string>();
  readonly #read: () => { options: readonly Choice[]; value: string | undefined };

  readonly chosen = $derived.by(() => {
    const { options, value } = this.#read();
    return options.find((option) => option.value === value);
  });
  readonly sections = $derived.by(() => {
    const { options, value } = this.#read();
    return sections(this.query, options, value);
  });
  readonly rows = $derived(this.sections.flatMap((section) => section.rows));
  readonly litRow = $derived(this.rows.find((row) => row.choice.value === this.lit));
  readonly #choosable = $derived(
    this.rows.flatMap(({ choice }) => (choice.disabled ? [] : [choice.value])),
  );

  constructor(read: () => { options: readonly Choice[]; value: string | undefined }) {
    this.#read = read;
  }

  /** Opened by typing, it lights the best find, else what is chosen. */
  start(typed: string): void {
    this.type(typed);
    if (!typed && this.chosen && !this.chosen.disabled) this.lit = this.chosen.value;
  }

  type(text: string): void {
    this.query = text;
    this.lit = this.#choosable[0];
  }

  step(by: number): void {
    this.lit = stepped(this.#choosable, this.lit, by);
  }
}
