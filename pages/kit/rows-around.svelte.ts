import { getContext, setContext } from "svelte";

const KEY = Symbol("rows");

/** What the rows of a list know of it. */
export class RowsAround {
  focused = $state(false);
  #lines: () => 1 | 2;

  constructor(lines: () => 1 | 2) {
    this.#lines = lines;
  }

  get lines(): 1 | 2 {
    return this.#lines();
  }
}

/** Makes the component being built a list for the rows inside it. */
export function holdRows(lines: () => 1 | 2): RowsAround {
  return setContext(KEY, new RowsAround(lines));
}

export function rowsAround(): RowsAround | undefined {
  return getContext(KEY);
}
