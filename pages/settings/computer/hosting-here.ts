import type { Command } from "../../kit/command.svelte";

/** A quarn that has not announced itself after this long has not started, in milliseconds. */
const PATIENCE = 30_000;

/** Changes to a quarn on this computer. Once that runs, the shell has every page begin anew. */
export const hostHere = (changing: Command): Promise<boolean> =>
  changing.run(async () => {
    await window.quarn.useThisComputer();
    await new Promise((late) => setTimeout(late, PATIENCE));
    throw new Error(
      "It is tried again and again. Until it runs, another computer’s quarn can be used.",
    );
  });
