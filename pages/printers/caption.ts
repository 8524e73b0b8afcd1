import type { Printer } from "../../protocol";
import { temp } from "../data/formats";

/** A printer's model, the size of its nozzle, and how warm it is. */
export function caption({ model, nozzle, online, temperatures: heat }: Printer): string {
  const [size] = nozzle.split(" ");
  const words = [model];
  if (size) words.push(`${size} mm`);
  if (online && heat) words.push(`${temp(heat.nozzle)} nozzle`, `${temp(heat.bed)} bed`);
  return words.join(" · ");
}
