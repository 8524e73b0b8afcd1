import type { Bringing } from "./bringing.svelte";

/** What is being done with a batch of parts; `into` says where they go, `away` that quarn is out of reach. */
export function comingWords(batch: Bringing, into: string, away = false): string {
  if (batch.stopped) return "Stopping…";
  if (away && batch.doing === "asking") return "Waiting until quarn can be reached";
  const { lot, doing, done, failed, parts } = batch;
  if (lot.of > 1) return `File ${lot.place} of ${lot.of}`;
  if (doing === "asking") return "Getting them ready";
  if (doing === "laying") return "Laying them on their best faces";
  if (doing === "putting") return `Putting them on ${into}`;
  return `${done} of ${parts.length} brought in${failed > 0 ? `, ${failed} failed` : ""}`;
}

/** How far it is, in percent, while that can be told. */
export function comingShare(batch: Bringing): number | undefined {
  const { lot, stopped, doing, done, failed, parts } = batch;
  if (lot.of > 1 && !stopped) return (100 * (lot.place - 1)) / lot.of;
  if (stopped || doing !== "bringing") return undefined;
  return (100 * (done + failed)) / Math.max(1, parts.length);
}
