import { mount } from "svelte";
import { setComputer } from "./data/computer.svelte";
import { ready } from "./data/copies";
import "./kit/theme.css";

// Everything the page needs is fetched at once. A shell that does not answer leaves the page on a
// computer that is not set up.
const facts = window.quarn.info().then(setComputer);
const page =
  location.hash === "#panel"
    ? import("./window/panel/Panel.svelte")
    : import("./window/Window.svelte");
const app = import("./window/App.svelte");
await Promise.allSettled([facts, ready()]);
mount((await app).default, {
  target: document.querySelector("#app") as Element,
  props: { Page: (await page).default },
});
