import { spawn } from "node:child_process";
import { once } from "node:events";

export const hasScreen = () =>
  process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/** Opens a screen that exists in memory alone, and gives its name. */
export async function openScreen(): Promise<string> {
  // It would start anew whenever the last program leaves, and another may just be coming.
  const lasts = ["-noreset", "-nolisten", "tcp"];
  const args = ["-displayfd", "3", "-screen", "0", "1920x1080x24", ...lasts];
  const program = spawn("Xvfb", args, { stdio: ["ignore", "ignore", "ignore", "pipe"] });
  program.unref();
  const [number] = await once(program.stdio[3] as NodeJS.ReadableStream, "data");
  return `:${String(number).trim()}`;
}
