import type { Bringing } from "./bringing.svelte";

/** What is being done with a batch of parts; `into` says where they go, `away` that quarn is out of reach. */
export function comingWords(batch: Bringing, into: string, away = false): string {
  if (batch.stopped) return "Stopping…";
  const { doing } = batch;
  if (doing === "asking") return away ? "Waiting until quarn can be reached" : "Getting them ready";
  if (doing === "laying") return "Laying them on their best faces";
  if (doing === "putting") return `Putting them on ${into}`;
  const { done, failed, all } = counted(batch);
  return `${done} of ${all} brought in${failed > 0 ? `, ${failed} failed` : ""}`;
}

/** How far it is, in percent, while that can be told. */
export function comingShare(batch: Bringing): number | undefined {
  const { lot, stopped, doing } = batch;
  if (stopped || (lot.of === 1 && doing !== "bringing")) return undefined;
  const { done, failed, all } = counted(batch);
  return (100 * (done + failed)) / Math.max(1, all);
}

/** Its parts, or all files that it is one of. */
const counted = ({ lot, done, failed, parts }: Bringing) => ({
  done: lot.done + done,
  failed: lot.failed + failed,
  all: lot.of > 1 ? lot.of : parts.length,
});
