import { isPanel } from "./data/page-name";
import "./kit/theme.css";
import "./kit/forced-colors.css";

// Everything the page needs is fetched at once, so nothing large is imported before the shell is
// asked. One that does not answer leaves the page on a computer that is not set up.
const facts = window.quarn.info().catch(() => undefined);
const page = isPanel() ? import("./window/panel/Panel.svelte") : import("./window/Window.svelte");
const { start } = await import("./window/start.svelte");
await start(facts, page);
