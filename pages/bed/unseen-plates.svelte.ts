import { untrack } from "svelte";
import type { CheckPlate } from "../../engine/bed-records";
import type { Editor } from "../editor/editor";
import { check, type Problems } from "../editor/engine-calls/check";
import { checkedAs } from "../editor/view/plate-specs";
import { same } from "../server/compare";
import { live } from "../server/live.svelte";

/** What the 3D view cannot tell: parts on plates that it does not draw, which no printer can print. */
export class UnseenPlates {
  problems = $state.raw<Problems>(new Map());
  #checked: CheckPlate[] = [];

  /** To be made by a component; `editor` gives none while nobody looks. */
  constructor(editor: () => Editor | undefined) {
    $effect(() => {
      const { document, queueView, selection } = editor() ?? {};
      // Only once it is saved is it known how large the plates are that a bed may have.
      if (!document?.settled) return;
      const unseen = queueView?.shown.filter((plate) => !selection?.drawn.includes(plate)) ?? [];
      const plates = unseen.map((plate) => checkedAs(plate, live.catalog));
      untrack(() => this.#check(plates));
    });
  }

  async #check(plates: CheckPlate[]): Promise<void> {
    if (same(plates, this.#checked)) return;
    this.#checked = plates;
    // Without the layout engine the slicer has the only word.
    const { problems } = await check(plates).catch(() => ({ problems: new Map() as Problems }));
    if (plates !== this.#checked) return;
    this.problems = new Map([...problems].filter(([, { needs }]) => needs === "file"));
  }
}
