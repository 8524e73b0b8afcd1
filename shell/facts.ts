import { app, systemPreferences } from "electron";
import type { ComputerFacts } from "../bridge/records";
import { config, isConfigured } from "./config";
import { hasCommand } from "./server/binary";
import { surroundings } from "./surroundings";

/** What the pages may know of this computer; the token stays here. */
export function facts(): ComputerFacts {
  const record = config();
  const { account, server, device, hosting } = record;
  return {
    account,
    server,
    device,
    configured: isConfigured(record),
    hosting,
    platform: surroundings.platform,
    accent: accent(),
    version: app.getVersion(),
    hasCommand: hasCommand(),
  };
}

/** The system's accent colour, without its opacity. */
function accent(): string {
  try {
    // Linux writes the "#" itself.
    const [, color] = /^#?([0-9a-f]{6})/i.exec(systemPreferences.getAccentColor()) ?? [];
    return color ? `#${color}` : "";
  } catch {
    return "";
  }
}
