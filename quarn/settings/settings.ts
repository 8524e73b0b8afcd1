import type { MaterialDefault } from "../../protocol";
import { OnshapeEagerness, ViewControls } from "../../protocol";
import { materialDefaults } from "../beds/material-defaults";
import { defaultsOf, outdate, plateOf } from "../beds/plates";
import type { Quarn } from "../quarn";
import { invalid, refusal } from "../refusals";

type Settings = {
  viewControls: ViewControls;
  vision: { off: boolean; model: string; checkEverySeconds: number };
  /** What may be spent with the key for watching, in US dollars; 0 for any sum. */
  keyLimit: number;
  onshape: { eagerness: OnshapeEagerness; autoUpdate: boolean };
  registry: { url: string; answeredAt: number; error: string };
  reachAddress: string;
  /** Never answered: only their last characters are. */
  keys: { vision: string; registry: string; reach: string };
};

const USUAL: Settings = {
  viewControls: ViewControls.UNSPECIFIED,
  vision: { off: false, model: "google/gemini-3-flash-preview", checkEverySeconds: 0 },
  keyLimit: 0,
  onshape: { eagerness: OnshapeEagerness.NORMAL, autoUpdate: false },
  registry: { url: "", answeredAt: 0, error: "" },
  reachAddress: "",
  keys: { vision: "", registry: "", reach: "" },
};

const HINT = 4;
const CHECK_MS = 1200;
const ANSWER_MS = 10_000;

/** How the vision service's keys begin. */
const KEY_START = "sk-or-";

/** How often a print is looked at unless the person said otherwise, in seconds. */
const CHECK_USUAL = 1800;

const settingsOf = (quarn: Quarn) => quarn.note<Settings>("settings", USUAL);

function change(quarn: Quarn, next: Partial<Settings>): void {
  const note = settingsOf(quarn);
  note.value = { ...note.value, ...next };
}

/** The key's last characters, unless they are most of it. */
const hint = (key: string) => (key.trim().length > 2 * HINT ? key.trim().slice(-HINT) : "");

function checkAddress(address: string): string {
  const trimmed = address.trim();
  const url = URL.canParse(trimmed) ? new URL(trimmed) : undefined;
  if (trimmed && !/^https?:$/.test(url?.protocol ?? ""))
    throw invalid("The address must begin with https:// or http://");
  if (url?.username || url?.password)
    throw invalid("Leave the name and password out of the address: its key has a field of its own");
  return trimmed;
}

/** A key goes with each request, which takes only letters and signs of the English keyboard. */
function checkKey(key: string): string {
  const odd = /[^ -~]/u.exec(key.trim())?.[0];
  if (odd)
    throw invalid(`The key cannot hold ${odd.trim() ? `“${odd}”` : "a break"}: copy it again`);
  return key;
}

/** What is wrong with the key for watching; empty when nothing is, or there is none. */
function keyProblem(quarn: Quarn): string {
  const key = settingsOf(quarn).value.keys.vision.trim();
  return key && !key.startsWith(KEY_START) ? "OpenRouter does not know it" : "";
}

interface Spending {
  looksMonth: number;
  /** In US dollars. */
  spentMonth: number;
  spentTotal: number;
}

const leftOf = (limit: number, spent: number) => Math.max(0, limit - spent);

/** Everything the settings page shows; `unsent` is why notifications do not reach the person's app. */
export function allSettings(quarn: Quarn, spending: Spending, unsent: string) {
  const { viewControls, vision, keyLimit, onshape, registry, reachAddress, keys } =
    settingsOf(quarn).value;
  return {
    viewControls,
    slicer: { connected: true, version: "2.4.0" },
    vision: {
      ...vision,
      keySet: keys.vision !== "",
      keyHint: hint(keys.vision),
      keyFrom: keys.vision ? "app" : "",
      keyProblem: keyProblem(quarn),
      keyLimited: keyLimit > 0,
      keyRemaining: leftOf(keyLimit, spending.spentTotal),
      ...spending,
    },
    onshape,
    registry: {
      url: registry.url,
      hasKey: keys.registry !== "",
      answeredAt: BigInt(registry.answeredAt),
      error: registry.error,
    },
    materialDefaults: materialDefaults(quarn).value,
    reach: {
      set: reachAddress !== "",
      from: reachAddress ? "app" : "",
      address: reachAddress,
      keyHint: hint(keys.reach),
      problem: unsent,
    },
  };
}

export const setViewControls = (quarn: Quarn, viewControls: ViewControls) =>
  change(quarn, { viewControls });

export function setCheckEvery(quarn: Quarn, checkEverySeconds: number): void {
  if (checkEverySeconds <= 0) throw invalid("Say how often a print is looked at");
  change(quarn, { vision: { ...settingsOf(quarn).value.vision, checkEverySeconds } });
}

type VisionChange = { model?: string; key?: string; off?: boolean; clearKey?: boolean };

export function setVision(quarn: Quarn, { model, key, off, clearKey }: VisionChange): void {
  const { vision, keys } = settingsOf(quarn).value;
  if (key !== undefined && !key.trim()) throw invalid("The key is empty");
  change(quarn, {
    vision: { ...vision, model: model || vision.model, off: off ?? vision.off },
    keys: { ...keys, vision: clearKey ? "" : (key ?? keys.vision) },
    ...(clearKey || key ? { keyLimit: 0 } : {}),
  });
}

/** Has the key for watching pay for no more than so many US dollars. */
export const limitKey = (quarn: Quarn, keyLimit: number) => change(quarn, { keyLimit });

/** How much quarn does at Onshape of its own accord. */
export const onshapeSettings = (quarn: Quarn) => settingsOf(quarn).value.onshape;

type OnshapeChange = Partial<Settings["onshape"]>;

export function setOnshape(quarn: Quarn, { eagerness, autoUpdate }: OnshapeChange): void {
  const { onshape } = settingsOf(quarn).value;
  change(quarn, {
    onshape: {
      eagerness: eagerness ?? onshape.eagerness,
      autoUpdate: autoUpdate ?? onshape.autoUpdate,
    },
  });
}

export function setReach(quarn: Quarn, address: string, key: string): void {
  const reachAddress = checkAddress(address);
  if (Boolean(reachAddress) !== Boolean(key.trim()))
    throw invalid("An app of your own needs both its address and its key");
  const keys = { ...settingsOf(quarn).value.keys, reach: checkKey(key) };
  change(quarn, { reachAddress, keys });
}

/** The person's own app that gets every notification too; none when they named none. */
export function ownApp(quarn: Quarn): { address: string; key: string } | undefined {
  const { reachAddress: address, keys } = settingsOf(quarn).value;
  return address ? { address, key: keys.reach.trim() } : undefined;
}

export function setRegistry(quarn: Quarn, url?: string, key?: string): void {
  const { registry, keys } = settingsOf(quarn).value;
  const next = url === undefined ? registry.url : checkAddress(url);
  change(quarn, {
    registry: next === registry.url ? registry : { url: next, answeredAt: 0, error: "" },
    keys: { ...keys, registry: key === undefined ? keys.registry : checkKey(key) },
  });
}

/** The registry that is played here, and knows parts, answers at addresses that end in ".example". */
const isPlayed = (url: string) => url !== "" && new URL(url).hostname.endsWith(".example");

/** Whether there is a part registry that answers. */
export function hasRegistry(quarn: Quarn): boolean {
  const { registry, keys } = settingsOf(quarn).value;
  return isPlayed(registry.url) && keys.registry !== "";
}

/** Asks the part registry; empty when it answers as one. */
async function registryProblem(url: string, key: string): Promise<string> {
  const { host } = new URL(url);
  if (isPlayed(url)) return key ? "" : `${host} asks for a key`;
  try {
    const answer = await fetch(url, {
      headers: key ? { Authorization: `Bearer ${key}` } : {},
      redirect: "manual",
      signal: AbortSignal.timeout(ANSWER_MS),
    });
    await answer.body?.cancel();
    if (answer.status === 401 || answer.status === 403)
      return key ? `${host} does not take the key` : `${host} asks for a key`;
    return `${host} answers, but not as a part registry`;
  } catch {
    return `${host} does not answer`;
  }
}

export async function checkRegistry(quarn: Quarn): Promise<void> {
  if (!settingsOf(quarn).value.registry.url) throw refusal("There is no part registry to ask");
  await quarn.clock.takes(CHECK_MS);
  const { registry, keys } = settingsOf(quarn).value;
  const error = await registryProblem(registry.url, keys.registry);
  // What the answer is about may have been changed meanwhile.
  if (settingsOf(quarn).value.registry.url !== registry.url)
    throw refusal("The address was changed: check again");
  const answeredAt = error ? registry.answeredAt : quarn.clock.now();
  change(quarn, { registry: { ...registry, answeredAt, error } });
  if (error) throw refusal(error);
}

/** Beds that leave their brim to their material are sliced again when that changes. */
export function setMaterialDefaults(quarn: Quarn, defaults: readonly MaterialDefault[]): number {
  if (defaults.some(({ material, brimFromMm }) => !material.trim() || !(brimFromMm >= 0)))
    throw invalid("Each default needs a material and a length of 0 or more");
  materialDefaults(quarn).value = defaults.map(({ material, brim, brimFromMm }) => ({
    material,
    brim,
    brimFromMm,
  }));
  let resliced = 0;
  for (const bed of quarn.beds.list()) {
    const next = { ...bed, defaults: defaultsOf(quarn, bed), plate: plateOf(quarn, bed) };
    const was = bed.defaults;
    const same = was?.brim === next.defaults.brim && was.brimFromMm === next.defaults.brimFromMm;
    if (!same && bed.settings?.brim === undefined && bed.items.length > 0) {
      outdate(next);
      resliced += 1;
    }
    quarn.beds.put(next);
  }
  return resliced;
}

/** How many seconds a print goes on between two pictures of it. */
export const checkEvery = (quarn: Quarn) =>
  settingsOf(quarn).value.vision.checkEverySeconds || CHECK_USUAL;

/** The model that looks at the pictures, or why it cannot; nobody when it is off or has no key. */
export function watcher(quarn: Quarn, spent: number) {
  const { vision, keys, keyLimit } = settingsOf(quarn).value;
  if (vision.off || !keys.vision) return undefined;
  const isSpent = keyLimit > 0 && leftOf(keyLimit, spent) === 0;
  const problem = isSpent ? "Nothing is left on the OpenRouter key" : keyProblem(quarn);
  return { model: vision.model, problem };
}
