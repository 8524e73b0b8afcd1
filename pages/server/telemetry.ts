/*
 * Queues events in shared module state and hands them to the settings service in batches.
 * `startTelemetry` has to run first, since a noted event is dropped until it sets `send`. `note`
 * queues an event and plans one timer for the whole batch; when that fires, `flush` sends what may
 * be shared, or plans again while the choice is still unknown.
 */
import type { MessageInitShape } from "@bufbuild/protobuf";
import { type Client, Code, ConnectError } from "@connectrpc/connect";
import type { SettingsService, TelemetryEventSchema } from "../../protocol";
import { analytics } from "../data/analytics.svelte";
import { message } from "../data/formats";

const SEND_EVERY = 10_000;
const MOST_EVENTS = 50;
const LONGEST_MESSAGE = 2000;

type Event = MessageInitShape<typeof TelemetryEventSchema>;

let send: ((events: Event[]) => Promise<unknown>) | undefined;
let waiting: { event: Event; agreed: boolean }[] = [];
let planned = false;

/** Reports slow and failed calls, and the page's own errors, while the person shares usage. */
export function startTelemetry(settings: Client<typeof SettingsService>): void {
  send = (events) => settings.reportTelemetry({ events });
  addEventListener("error", ({ message: text, error }) => {
    note("failed", "page", 0, "", text || (error ? String(error) : "an error"));
  });
  addEventListener("unhandledrejection", ({ reason }) => {
    const code = reason instanceof ConnectError ? codeName(reason.code) : "";
    note("failed", "page", 0, code, message(reason));
  });
}

export function note(
  kind: "slow" | "failed",
  what: string,
  ms: number,
  code: string,
  text: string,
): void {
  // Dropped once sharing is known to be off; while the choice is unknown, the event is queued as
  // not yet agreed to.
  if (!send || (analytics.known && !analytics.share)) return;
  const event = {
    at: BigInt(Date.now()),
    kind,
    what,
    ms: BigInt(Math.round(ms)),
    code,
    message: text.slice(0, LONGEST_MESSAGE),
  };
  // The newest 50 stay, so a 51st pushes out the oldest.
  waiting = [...waiting, { event, agreed: analytics.known }].slice(-MOST_EVENTS);
  plan();
}

function plan(): void {
  if (planned) return;
  planned = true;
  setTimeout(flush, SEND_EVERY);
}

function flush(): void {
  planned = false;
  // What was noted before the shell said whether to share waits until it has.
  if (!analytics.known) {
    plan();
    return;
  }
  const events = waiting.filter(({ agreed }) => agreed || analytics.share);
  waiting = [];
  // A failed report is swallowed: left unhandled, its rejection would reach the
  // `unhandledrejection` listener and be noted as a new event.
  if (events.length > 0) send?.(events.map(({ event }) => event)).catch(() => {});
}

/** A code as it goes over the wire: deadline_exceeded. */
export function codeName(code: Code): string {
  return (Code[code] ?? "").replace(/(?!^)[A-Z]/g, "_$&").toLowerCase();
}
