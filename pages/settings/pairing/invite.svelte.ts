import type { PairCode } from "../../../protocol";
import { tick } from "../../data/clock.svelte";
import { Command } from "../../kit/command.svelte";
import { say } from "../../kit/say";
import { pair } from "../../server/transport";

/** Clocks that are no further apart are the same: an answer is dated in whole seconds, on its way. */
const SAME_MS = 5000;

/** The code with which another computer joins the quarn in use. */
export class Invite {
  /** It ends by this computer's clock. */
  code = $state.raw<PairCode>();
  readonly making = new Command("quarn could not make a code");
  /** What became of the code before, once it holds no more. */
  outcome = $state("");

  async make(): Promise<void> {
    if (this.making.busy) return;
    await this.making.run(async () => {
      let dated = Number.NaN;
      const onHeader = (headers: Headers) => {
        dated = Date.parse(headers.get("Date") ?? "");
      };
      const code = await pair.makeCode({}, { onHeader });
      const ahead = Date.now() - dated;
      const off = Math.abs(ahead) > SAME_MS ? ahead : 0;
      this.code = { ...code, expiresAtMs: code.expiresAtMs + BigInt(off) };
      this.outcome = "";
      say(codeSaid(this.code.code));
      tick();
    });
  }

  /** Takes the code away once a computer has joined with it. */
  async look(): Promise<void> {
    const { code } = this;
    if (!code) return;
    // A look that failed tells nothing, and the next one follows.
    const seen = await pair.checkCode({ code: code.code }).catch(() => undefined);
    if (!seen?.gone || this.code !== code) return;
    this.code = undefined;
    this.outcome = seen.joinedBy
      ? `${seen.joinedBy} has joined.`
      : "That code holds no more: wrong ones were typed, or a newer one was made.";
    say(this.outcome);
  }
}

/** As a person reads it out: three digits and three. */
export function codeDigits(code: string): string {
  return /^\d{6}$/.test(code) ? `${code.slice(0, 3)} ${code.slice(3)}` : code;
}

export const codeSaid = (code: string): string => `Code ${[...code].join(" ")}`;

/** Minutes and seconds that are left; the last one shows until it is over. */
export function countdown(ms: number): string {
  const seconds = Math.max(0, Math.ceil(ms / 1000));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}
