/*
 * Carries out single steps on one of two lists, asked for by name through window.take. beds and
 * rows hold what the latest mount made, so change and unmount act on that, whichever list is
 * named.
 */
import { flushSync, mount, unmount } from "svelte";
import "../../pages/kit/theme.css";
import { now } from "../../pages/data/clock.svelte";
import BareRows from "./BareRows.svelte";
import { Beds } from "./beds.svelte";
import KitRows from "./KitRows.svelte";

const ROWS = 3000;
const LISTS = { kit: KitRows, bare: BareRows };

let beds = new Beds(ROWS);
let rows = {};

const steps = {
  mount(list: keyof typeof LISTS) {
    beds = new Beds(ROWS);
    rows = mount(LISTS[list], { target: document.body, props: { beds, onopen: () => {} } });
  },
  change: () => beds.rename(ROWS / 2, "Changed"),
  tick() {
    now.ms += 1000;
  },
  unmount: () => unmount(rows),
};

/** Takes a step and waits until it is seen. */
async function take(step: keyof typeof steps, list: keyof typeof LISTS): Promise<void> {
  steps[step](list);
  flushSync();
  // The frame's callback runs before painting, the timeout set within it afterwards.
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
}

declare global {
  interface Window {
    take: typeof take;
  }
}
window.take = take;
