import { OnDemand } from "../../kit/on-demand.svelte";

// The printers' pages are there from the start: the drawings that they seldom show come later.

export const CodePicture = new OnDemand(() => import("./CodePicture.svelte"));
export const ReadySheet = new OnDemand(() => import("./ReadySheet.svelte"));
