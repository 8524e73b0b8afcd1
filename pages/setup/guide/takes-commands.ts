import { track } from "../../data/analytics.svelte";
import { printers } from "../../server/transport";

/** Has the server ask a printer whether it takes quarn's commands now. */
export async function takesCommands(
  printerId: string,
  where: "guide" | "printer" | "walkthrough",
): Promise<boolean> {
  let result = "failed";
  try {
    const { printer } = await printers.checkControl({ printerId });
    result = printer?.controlAllowed ? "takes_commands" : "refused";
  } finally {
    track("control_checked", { result, where });
  }
  return result === "takes_commands";
}
