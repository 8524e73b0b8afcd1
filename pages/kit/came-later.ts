import { getContext, onMount, setContext } from "svelte";

const KEY = Symbol("page");

/** Lets what a page holds ask whether it came later than the page. */
export function notePage(): void {
  let isDrawn = false;
  setContext(KEY, () => isDrawn);
  onMount(() => {
    isDrawn = true;
  });
}

/** Whether the component that asks for this came while its page was shown already: that is news. */
export const cameLater = () => getContext<(() => boolean) | undefined>(KEY)?.() ?? true;
