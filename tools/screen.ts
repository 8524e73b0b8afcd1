import { spawn } from "node:child_process";
import { once } from "node:events";

export const hasScreen = () =>
  process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/** Opens a screen that exists in memory alone, and gives its name. */
export async function openScreen(): Promise<string> {
  const args = ["-displayfd", "3", "-screen", "0", "1920x1080x24", "-nolisten", "tcp"];
  const program = spawn("Xvfb", args, { stdio: ["ignore", "ignore", "ignore", "pipe"] });
  program.unref();
  const [number] = await once(program.stdio[3] as NodeJS.ReadableStream, "data");
  return `:${String(number).trim()}`;
}
