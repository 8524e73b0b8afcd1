import { Code, ConnectError } from "@connectrpc/connect";
import type { Printer } from "../../../protocol";
import { track } from "../../data/analytics.svelte";
import { Command } from "../../kit/command.svelte";
import { live } from "../../server/live.svelte";
import { printers } from "../../server/transport";

interface AddRequest {
  serial: string;
  /** Empty for a printer that the server knows and that only has a new access code. */
  host: string;
  accessCode: string;
}

/** Where an added printer came from. */
type Way = "list" | "address" | "new_code";

/** What failed, read from the server's own words. */
export function failure(error: unknown): string {
  const text = (error instanceof Error ? error.message : String(error)).toLowerCase();
  const is = (code: Code) => error instanceof ConnectError && error.code === code;
  if (text.includes("refused the access code")) return "code";
  if (is(Code.InvalidArgument)) return "invalid";
  if (text.includes("no agent has heard")) return "not_heard";
  if (text.includes("no agent that can add")) return "no_agent";
  if (/the printer at .* is not /.test(text)) return "wrong_printer";
  if (/no answer from|no connection to/.test(text) || is(Code.DeadlineExceeded))
    return "unreachable";
  return "other";
}

/** One form's way of adding a printer. */
export class Adding {
  readonly asking = new Command("The printer could not be added");
  /** The printer was not found where it was looked for. */
  lost = $state(false);

  /** Gives back the printer, or nothing when it was not added. */
  async run(request: AddRequest, by: Way): Promise<Printer | undefined> {
    let added: Printer | undefined;
    await this.asking.run(async () => {
      try {
        added = (await printers.addPrinter(request)).printer;
      } catch (error) {
        const reason = failure(error);
        this.lost = /invalid|not_heard|wrong_printer|unreachable/.test(reason);
        track("printer_add_failed", { reason, by });
        throw error;
      }
      this.lost = false;
      void live.refreshPrinters();
      track("printer_added", { model: added?.model ?? "", by });
    });
    return added;
  }
}
