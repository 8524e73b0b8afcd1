import { computer } from "../data/computer.svelte";

/** A quarn that can run has announced itself after this long, and the page has begun anew. */
const PATIENCE = 4000;
const AGAIN = 2000;

/** The start of this computer's own quarn, as whoever waits for it sees it. */
export class HostStart {
  /** Why it does not run; empty while it may only be slow. */
  problem = $state("");

  /** Called while a component is being built: asks for as long as that is shown. */
  constructor() {
    $effect(() => {
      if (!computer().hosting) return;
      let here = true;
      const ask = async () => {
        this.problem = await window.quarn.hostTrouble().catch(() => "");
        if (here) timer = setTimeout(ask, AGAIN);
      };
      let timer = setTimeout(ask, PATIENCE);
      return () => {
        here = false;
        clearTimeout(timer);
      };
    });
  }

  readonly retry = () => window.quarn.useThisComputer();
}
