import { type Component, mount } from "svelte";
import type { ComputerFacts } from "../../bridge/records";
import { setComputer } from "../data/computer.svelte";
import { catchLostFocus } from "../kit/lost-focus";
import { countPresses } from "../kit/presses";
import { dropStrayKeys } from "../kit/stray-keys";
import { beginDrawing } from "../server/first-drawing";
import { live } from "../server/live.svelte";
import { ready } from "../server/offline-copies";
import App from "./App.svelte";

/** A server that is there answers within this, and the first thing drawn is then the right one. */
const ANSWER_MS = 150;
/** A hidden page is given no frame, and counts as drawn after this. */
const DRAWN_MS = 150;

/** Draws the page once the computer and the kept lists are known, and mostly the printers too. */
export async function start(
  facts: Promise<ComputerFacts | undefined>,
  page: Promise<{ default: Component }>,
): Promise<void> {
  const drawn = beginDrawing();
  countPresses();
  dropStrayKeys();
  catchLostFocus();
  const [computer] = await Promise.all([facts, ready()]);
  if (computer) setComputer(computer);
  const answered = computer?.configured && printers();
  const { default: Page } = await page;
  await answered;
  mount(App, { target: document.querySelector("#app") as Element, props: { Page } });
  requestAnimationFrame(() => setTimeout(drawn));
  setTimeout(drawn, DRAWN_MS);
}

/** Follows the server from now on. Settles with the first word of its printers, or soon without. */
function printers(): Promise<void> {
  live.start();
  return new Promise((done) => {
    setTimeout(done, ANSWER_MS);
    $effect.root(() => {
      $effect(() => {
        if (live.printersKnown) done();
      });
    });
  });
}
