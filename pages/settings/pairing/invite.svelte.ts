import type { PairCode } from "../../../protocol";
import { message } from "../../data/formats";
import { pair } from "../../server/transport";

/** The code with which another computer joins the quarn in use. */
export class Invite {
  code = $state.raw<PairCode>();
  making = $state(false);
  error = $state("");

  async make(): Promise<void> {
    if (this.making) return;
    this.making = true;
    this.error = "";
    try {
      this.code = await pair.makeCode({});
    } catch (refusal) {
      this.error = message(refusal);
    }
    this.making = false;
  }
}

/** As a person reads it out: three digits and three. */
export function codeDigits(code: string): string {
  return /^\d{6}$/.test(code) ? `${code.slice(0, 3)} ${code.slice(3)}` : code;
}

/** Minutes and seconds that are left; the last one shows until it is over. */
export function countdown(ms: number): string {
  const seconds = Math.max(0, Math.ceil(ms / 1000));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}
