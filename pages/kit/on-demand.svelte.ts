import type { Component } from "svelte";
import { message } from "../data/formats";

/** A component whose code is loaded when it is first shown, or ahead of that. */
export class OnDemand<Props extends object> {
  component = $state.raw<Component<Props>>();
  /** Why the code could not be loaded. */
  problem = $state("");

  readonly #code: () => Promise<{ default: Component<Props> }>;

  constructor(code: () => Promise<{ default: Component<Props> }>) {
    this.#code = code;
  }

  async load(): Promise<void> {
    if (this.component) return;
    this.problem = "";
    try {
      this.component = (await this.#code()).default;
    } catch (error) {
      this.problem = message(error);
    }
  }
}
