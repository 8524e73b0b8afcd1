import { onshapeLogin } from "../../data/onshape-login.svelte";
import { live } from "../../server/live.svelte";
import { read } from "../../server/read.svelte";
import { onshape } from "../../server/transport";

/** How often quarn's way to Onshape is looked at while it is down. */
const RETRY_MS = 3000;
/** After so long it is said to be down. */
const STUCK_MS = 30_000;

type Standing = "sign-in" | "reaching" | "unsigned" | "connecting" | "stuck" | "ready";

/** Whether parts can come from Onshape now. Made while the component that shows it is built. */
export class Reach {
  #inSight = $state(false);
  #wanted = $state(false);

  readonly status = read(
    () =>
      this.#wanted ? { key: "onshape/status", load: () => onshape.onshapeStatus({}) } : undefined,
    { follows: () => live.onshape },
  );

  readonly ready = $derived(Boolean(this.status.data?.connected && this.status.data.signedIn));
  readonly #down = $derived(
    this.#inSight &&
      this.status.data?.connected === false &&
      onshapeLogin.current.state === "signed-in",
  );
  #stuck = $state(false);

  readonly standing: Standing = $derived.by(() => {
    if (this.ready) return "ready";
    if (onshapeLogin.current.state !== "signed-in") return "sign-in";
    if (!this.status.data) return "reaching";
    if (this.status.data.connected) return "unsigned";
    return this.#stuck ? "stuck" : "connecting";
  });

  constructor() {
    $effect(() => {
      if (!this.#down) return undefined;
      const retry = setInterval(() => this.status.refresh(), RETRY_MS);
      const stuck = setTimeout(() => {
        this.#stuck = true;
      }, STUCK_MS);
      return () => {
        clearInterval(retry);
        clearTimeout(stuck);
        this.#stuck = false;
      };
    });
  }

  /** Whether it is on show: before that nothing is asked, and a hidden page does not try again. */
  see(inSight: boolean): void {
    this.#inSight = inSight;
    this.#wanted ||= inSight;
  }
}
