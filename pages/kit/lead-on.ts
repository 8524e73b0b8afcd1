import { toast } from "./floating/toasts.svelte";
import { fieldTypedIn } from "./meant-for-page";

/**
 * Leads on to what has been made, with `go`. Who is somewhere else by then, or types something, stays
 * there and is told of it, with words that lead there.
 */
export function leadOn(hasWaited: boolean, text: string, go: () => void): void {
  if (hasWaited && !fieldTypedIn()) go();
  else toast({ text, tone: "success", onclick: go });
}
