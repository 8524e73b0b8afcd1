import { mount } from "svelte";
import { setComputer } from "./data/computer.svelte";
import { ready } from "./data/copies";
import "./kit/theme.css";
import App from "./window/App.svelte";

// A shell that does not answer leaves the page on a computer that is not set up.
const facts = window.quarn.info().then(setComputer);
await Promise.allSettled([facts, ready()]);
mount(App, { target: document.querySelector("#app") as Element });
