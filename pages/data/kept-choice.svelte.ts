import { recall, remember } from "./page-storage";

/** One of several values, kept on this computer. Where none of them is kept, it is the first. */
export class KeptChoice<Value extends string> {
  #value: Value;
  readonly #key: string;

  constructor(key: string, values: readonly [Value, ...Value[]]) {
    const kept = recall(key);
    this.#key = key;
    this.#value = $state(values.find((value) => value === kept) ?? values[0]);
  }

  get value(): Value {
    return this.#value;
  }

  set value(value: Value) {
    this.#value = value;
    remember(this.#key, value);
  }
}
