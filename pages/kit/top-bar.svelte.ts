import type { Snippet } from "svelte";
import { endRename, type Rename } from "./rename-edit.svelte";

/** What the window's toolbar says for the page on show. */
interface Head {
  title: string;
  subtitle?: string;
  /** The page wants a back button. */
  back?: boolean;
  /** The page's own controls among the toolbar's actions. */
  toolbar?: Snippet | undefined;
  rename?: Rename | undefined;
}

const BLANK: Head = { title: "", subtitle: "", back: false };

class TopBar {
  head = $state.raw(BLANK);
  /** Names the page that set the head. */
  owner: object | undefined;

  take(owner: object, head: Head): void {
    this.owner = owner;
    this.head = head;
  }

  /** Blanks the head, unless another page has taken it meanwhile. */
  leave(owner: object): void {
    if (this.owner !== owner) return;
    this.owner = undefined;
    this.head = BLANK;
  }
}

export const topbar = new TopBar();

/**
 * Called while a page is being built: the toolbar says what `read` gives for as long as the
 * page is shown and no other page has taken the toolbar.
 */
export function useHead(read: () => Head, shown: () => boolean = () => true): void {
  const owner = {};
  const head = $derived(shown() ? read() : undefined);
  const named = $derived(head?.rename?.of);
  const isShown = $derived(head !== undefined);

  // The clean-up still sees the values from before the change. So what was typed for one thing
  // is handed over while the page's `onchange` still means that thing.
  $effect.pre(() => {
    void [named, isShown];
    return () => {
      if (topbar.owner === owner) endRename();
    };
  });
  $effect(() => {
    if (head) topbar.take(owner, head);
  });
  $effect(() => () => topbar.leave(owner));
}
