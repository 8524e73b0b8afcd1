import { joinCode, quarnAddress } from "../../../bridge/address";
import type { FoundQuarn } from "../../../bridge/records";
import { setComputer } from "../../data/computer.svelte";
import { Command } from "../../kit/command.svelte";

/** The way to a quarn on another computer: which one, and the code that it made. */
export class Joining {
  /** Those that answered on this network the last time. */
  found = $state.raw<FoundQuarn[]>([]);
  searching = $state(false);
  searched = $state(false);

  /** The address of the one picked; empty when none. */
  chosen = $state("");
  /** The person types an address in place of picking one. */
  byAddress = $state(false);
  typed = $state("");
  code = $state("");

  readonly asking = new Command("This computer could not change to that quarn");

  target = $derived(this.byAddress ? quarnAddress(this.typed) : this.chosen);
  ready = $derived(!this.asking.busy && this.target !== "" && joinCode(this.code) !== "");

  async search(): Promise<void> {
    if (this.searching) return;
    this.searching = true;
    try {
      this.found = await window.quarn.findQuarns();
    } catch {
      this.found = [];
    }
    this.searching = false;
    this.searched = true;
    if (!this.found.some(({ address }) => address === this.chosen)) this.chosen = "";
  }

  choose(address: string): void {
    this.chosen = address;
    this.asking.forget();
  }

  typing(on: boolean): void {
    this.byAddress = on;
    this.asking.forget();
  }

  /** The quarn in use needs no code where it is at another address now. Tells whether it was that. */
  async follow(): Promise<boolean> {
    if (!(await window.quarn.followQuarn(this.target).catch(() => false))) return false;
    setComputer(await window.quarn.info());
    return true;
  }

  /**
   * Once it has joined, the shell has every page begin anew. Tells whether it was the quarn in use,
   * with which the pages go on.
   */
  async join(): Promise<boolean> {
    if (!this.ready) return false;
    // Another one may be picked, or typed, before this one has answered.
    const [target, code] = [this.target, joinCode(this.code)];
    let isFollowed = false;
    await this.asking.run(async () => {
      isFollowed = await this.follow();
      if (isFollowed) return;
      const why = await window.quarn.joinQuarn(target, code);
      if (why) throw new Error(why);
    }, "This computer could not change to that quarn.");
    return isFollowed;
  }
}
