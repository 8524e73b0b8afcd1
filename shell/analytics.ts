import { randomUUID } from "node:crypto";
import { arch, release } from "node:os";
import { app } from "electron";
import { type EventName, type EventProperties, isEventName } from "../bridge/events";
import type { AnalyticsChoice } from "../bridge/records";
import { config, isHost } from "./config";
import { discard } from "./discard";
import { replaceFile, textIn } from "./files";
import { installed, userFile } from "./installation";
import { jsonText, objectIn, textOf } from "./json";
import { analyticsService } from "./services";
import { clock, surroundings, type Timer } from "./surroundings";

const GATHER = 2000;
const RETRY = 60_000;
const ANSWER_WITHIN = 30_000;
const MOST_WAITING = 200;

interface Event {
  event: EventName;
  distinct_id: string;
  timestamp: string;
  properties: EventProperties;
}

/** A person's "no" holds also in a file that was damaged and is no JSON any more. */
const REFUSED = /false|"share": [^t]/;

let record = { id: "", share: true, version: "" };
let changed: (choice: AnalyticsChoice) => void = () => {};
let waiting: Event[] = [];
let planned: Timer | undefined;

export const analytics = (): AnalyticsChoice => ({ share: record.share });

const save = () => replaceFile(userFile("analytics.json"), jsonText(record));

/** `onChange` hears of every change of the person's choice. */
export async function startAnalytics(onChange: typeof changed): Promise<void> {
  changed = onChange;
  const text = textIn(userFile("analytics.json"));
  const kept = objectIn(text) ?? {};
  const version = textOf(kept.version);
  record = {
    id: textOf(kept.id) || randomUUID(),
    share: !REFUSED.test(text),
    version: app.getVersion(),
  };
  // The window waits for it to be on the disk.
  if (text !== jsonText(record)) await save();
  if (version && version !== record.version)
    track("update_installed", { from: version, to: record.version });
}

/** Records an event; from a page, anything that is not a known one with plain properties is dropped. */
export function track(event: EventName, properties: EventProperties = {}) {
  if (!record.share || !record.id || !installed() || !analyticsService().server) return;
  if (!isEventName(event) || !isPlain(properties)) return;
  keep([
    ...waiting,
    {
      event,
      distinct_id: record.id,
      timestamp: new Date(clock.now()).toISOString(),
      properties: { ...properties, ...carried() },
    },
  ]);
  plan(GATHER);
}

function isPlain(properties: unknown): boolean {
  const isValue = (value: unknown) => ["string", "number", "boolean"].includes(typeof value);
  if (typeof properties !== "object" || !properties || Array.isArray(properties)) return false;
  return Object.values(properties).every((value) =>
    Array.isArray(value) ? value.every(isValue) : isValue(value),
  );
}

const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: "Mac OS X",
  win32: "Windows",
  linux: "Linux",
};

/** What every event tells, whatever its recorder says. */
function carried(): EventProperties {
  const settings = config();
  return {
    product: "quarn",
    surface: "app",
    $lib: "quarn-app",
    $app_version: app.getVersion(),
    $os: SYSTEMS[surroundings.platform] ?? surroundings.platform,
    // Only Electron knows the number that people call their system by.
    $os_version: process.getSystemVersion?.() ?? release(),
    arch: arch(),
    role: isHost(settings) ? "quarn" : settings.server ? "joins" : "none",
    $ip: "0.0.0.0",
    $geoip_disable: true,
    $process_person_profile: false,
  };
}

function keep(events: Event[]) {
  waiting = events.slice(-MOST_WAITING);
}

function plan(ms: number) {
  planned ??= clock.setTimeout(() => void flushAnalytics(), ms);
}

/** Sends what waits. */
export async function flushAnalytics(): Promise<void> {
  clock.clear(planned);
  planned = undefined;
  const batch = waiting;
  waiting = [];
  if (batch.length === 0 || (await send(batch)) || !record.share) return;
  keep([...batch, ...waiting]);
  plan(RETRY);
}

/** Whether the service took the events, or refused them for good. */
async function send(batch: Event[]): Promise<boolean> {
  const { server, key } = analyticsService();
  try {
    const answer = await fetch(new URL("/batch/", server), {
      method: "POST",
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify({ api_key: key, batch }),
      signal: AbortSignal.timeout(ANSWER_WITHIN),
    });
    discard(answer);
    return answer.status < 500;
  } catch {
    return false;
  }
}

export async function setSharing(share: boolean): Promise<void> {
  if (share === record.share) return;
  if (!share) track("analytics_turned_off");
  record = { ...record, share };
  if (share) track("analytics_turned_on");
  else void flushAnalytics();
  changed({ share });
  await save();
}
