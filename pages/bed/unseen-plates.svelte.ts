import { untrack } from "svelte";
import type { CheckPlate } from "../../engine/bed-records";
import type { Editor } from "../editor/editor";
import { check, type Problems } from "../editor/engine-calls/check";
import { checkedAs } from "../editor/view/plate-specs";
import { same } from "../server/compare";
import { live } from "../server/live.svelte";

interface Asked {
  plates: CheckPlate[];
  connected: boolean;
}

/** What the 3D view cannot tell: parts on plates that it does not draw, which no printer can print. */
export class UnseenPlates {
  problems = $state.raw<Problems>(new Map());
  /** With whether quarn was there: only then is it known whether a file is missing. */
  #checked: Asked = { plates: [], connected: false };

  /** To be made by a component; `editor` gives none while nobody looks. */
  constructor(editor: () => Editor | undefined) {
    $effect(() => {
      const { document, queueView, selection } = editor() ?? {};
      // Only once it is saved is it known how large the plates are that a bed may have.
      if (!document?.settled) return;
      const unseen = queueView?.shown.filter((plate) => !selection?.drawn.includes(plate)) ?? [];
      const plates = unseen.map((plate) => checkedAs(plate, live.catalog));
      const { connected } = live;
      untrack(() => this.#check({ plates, connected }));
    });
  }

  async #check(asked: Asked): Promise<void> {
    if (same(asked, this.#checked)) return;
    this.#checked = asked;
    // Without the layout engine the slicer has the only word.
    const { problems } = await check(asked.plates).catch(() => ({
      problems: new Map() as Problems,
    }));
    if (asked !== this.#checked) return;
    this.problems = new Map([...problems].filter(([, { needs }]) => needs === "file"));
  }
}
