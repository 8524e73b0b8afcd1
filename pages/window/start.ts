import { type Component, mount } from "svelte";
import type { ComputerFacts } from "../../bridge/records";
import { setComputer } from "../data/computer.svelte";
import { ready } from "../server/copies";
import App from "./App.svelte";

/** Draws the page once the computer and the kept lists are known. */
export async function start(
  facts: Promise<ComputerFacts | undefined>,
  page: Promise<{ default: Component }>,
): Promise<void> {
  const [computer] = await Promise.all([facts, ready()]);
  if (computer) setComputer(computer);
  mount(App, {
    target: document.querySelector("#app") as Element,
    props: { Page: (await page).default },
  });
}
