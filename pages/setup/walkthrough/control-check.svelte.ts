import { message } from "../../data/formats";
import { live } from "../../server/live.svelte";
import { printers } from "../../server/transport";
import { takesCommands } from "../guide/takes-commands";

/** How long a printer that was just added may take to be online. */
const PATIENCE_MS = 45_000;
const LOOK_MS = 1000;

/** Waits until a printer is there, then asks it whether it takes quarn's commands. */
export class ControlCheck {
  state = $state.raw<"idle" | "waiting" | "asking" | "takes" | "refuses" | "lan-off" | "failed">(
    "idle",
  );
  /** Why it could not be asked. */
  detail = $state("");
  readonly busy = $derived(this.state === "waiting" || this.state === "asking");
  #stopped = false;

  async ask(serial: string, name: string): Promise<void> {
    this.state = "waiting";
    if (!(await this.#online(serial))) {
      this.#fail(`quarn cannot reach ${name} yet. Is it on?`);
      return;
    }
    const heard = await printers.findPrinters({}).catch(() => undefined);
    if (this.#stopped) return;
    if (heard?.printers.some((one) => one.serial === serial && !one.lanOnly)) {
      this.state = "lan-off";
      return;
    }
    this.state = "asking";
    try {
      this.state = (await takesCommands(serial, "walkthrough")) ? "takes" : "refuses";
    } catch (error) {
      this.#fail(message(error));
    }
  }

  async #online(serial: string): Promise<boolean> {
    const deadline = Date.now() + PATIENCE_MS;
    while (!this.#stopped) {
      if (live.printer(serial)?.online) return true;
      if (Date.now() >= deadline) return false;
      await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
    }
    return false;
  }

  #fail(detail: string): void {
    this.detail = detail;
    this.state = "failed";
  }

  /** Nobody looks any more. */
  stop(): void {
    this.#stopped = true;
  }
}
