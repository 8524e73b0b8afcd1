import type { Navigation, PageCommand } from "../../bridge/navigation";
import { newBedPath } from "../data/new-bed-place";
import { partsOf, router } from "../data/router.svelte";
import { editRedo, editUndo } from "../data/undo";
import { closePopovers, underSheet } from "../kit/floating/layers";
import { toast } from "../kit/floating/toasts.svelte";
import { onboarding, startOnboarding } from "../setup/onboarding.svelte";
import { editDelete } from "./edit-menu";
import { notifications } from "./notices/notifications.svelte";
import { HOME, opened } from "./opened/opened.svelte";
import { finder } from "./search/finder.svelte";
import { pageKey } from "./sidebar-places";
import { isSheetTypedIn, leaveField } from "./typed-words";

/** A file is in front of everything else; what would change there must be seen to change. */
const atFile = () => opened.shown !== HOME;

/** Leaves nothing in front of a page that somebody asked for elsewhere. */
function inFront(): void {
  opened.show(HOME);
  finder.close();
  notifications.zoomed = "";
  closePopovers();
}

/** From a file, back leads to where one was before it. */
export function back(): void {
  if (atFile()) opened.show(HOME);
  else if (!underSheet()) router.back();
}

export function forward(): void {
  if (!atFile() && !underSheet()) router.forward();
}

export function toggleSearch(): void {
  if (atFile()) {
    opened.show(HOME);
    finder.start();
  } else finder.toggle();
}

function closeTab(): void {
  if (atFile()) opened.close(opened.shown);
  else window.quarn.closeWindow();
}

/** All but ":reload", which every page obeys. */
const COMMANDS: Record<
  Exclude<PageCommand, ":reload"> | "/notifications" | "/bed/new",
  () => void
> = {
  ":back": back,
  ":forward": forward,
  ":undo": editUndo,
  ":redo": editRedo,
  ":delete": editDelete,
  ":close-tab": closeTab,
  ":onboarding": () => {
    opened.show(HOME);
    startOnboarding();
  },
  ":leave-field": leaveField,
  "/notifications": () => {
    inFront();
    notifications.shown = true;
  },
  "/bed/new": () => go(newBedPath()),
};

/** How long it is asked whether what is typed may go. */
const ASKED_MS = 20_000;

/** Goes to a route, though not over the head of somebody who types in a sheet of the page. */
function go(to: string): void {
  const leave = () => {
    inFront();
    router.ask(to);
  };
  const isOther = pageKey(partsOf(to)) !== pageKey(router.parts);
  // The set-up stays over whichever page.
  if (!isOther || onboarding.open || !isSheetTypedIn()) leave();
  else toast({ text: "Go on? What is typed here would be lost", ms: ASKED_MS, onclick: leave });
}

/** Does what the shell asks of the window: a command or a route. */
export function obey(to: Navigation): void {
  if (to in COMMANDS) COMMANDS[to as keyof typeof COMMANDS]();
  else if (to.startsWith("/")) go(to);
}
