import { createClient } from "@connectrpc/connect";
import { JobState, PrinterService, QueueService, SettingsService } from "../protocol";
import { transport } from "./forwarding/transport";

// What the shell itself asks of the quarn. The protocol's code takes longer to load than all the rest
// of the shell, and no start needs it: this module is imported only where one of these is called.

export const queue = createClient(QueueService, transport);
export const printers = createClient(PrinterService, transport);
export const settings = createClient(SettingsService, transport);

/** Whether a print is being sent to its printer. */
export async function isSending(): Promise<boolean> {
  const { jobs } = await queue.listQueue({});
  return jobs.some(({ state }) => state === JobState.STARTING);
}
