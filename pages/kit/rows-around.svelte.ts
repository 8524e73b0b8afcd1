import { getContext, setContext } from "svelte";

const KEY = Symbol("rows");

/** What the rows of a list know of it. */
class RowsAround {
  focused = $state(false);
  /** What a row is told as: one that holds controls is no mere option. */
  readonly role: "option" | "row";
  #lines: () => 1 | 2;

  constructor(lines: () => 1 | 2, role: "option" | "row") {
    this.#lines = lines;
    this.role = role;
  }

  get lines(): 1 | 2 {
    return this.#lines();
  }
}

/** Makes the component being built a list for the rows inside it. */
export function holdRows(lines: () => 1 | 2, role: "option" | "row" = "option"): RowsAround {
  return setContext(KEY, new RowsAround(lines, role));
}

export function rowsAround(): RowsAround | undefined {
  return getContext(KEY);
}
