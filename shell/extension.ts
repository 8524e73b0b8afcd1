/*
 * Once supported, a timer runs a check that first registers the server program with the browsers
 * found here, then compares the extension on disk with the version the feed announces. A newer
 * archive is downloaded, matched against the feed's hash, unpacked beside the kept folder and only
 * then put in its place, so a failure at an earlier step leaves the kept one alone. Progress and
 * the last error collect in one shared `state`, from which `extensionState` builds its answer.
 */
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { dirname, join, relative, resolve } from "node:path";
import { app } from "electron";
import type { ExtensionState } from "../bridge/records";
import { APP_ID } from "./build-settings";
import { discard } from "./discard";
import { readJson, replaceFile, replaceFolder } from "./files";
import { inWords, messageOf } from "./forwarding/network-errors";
import { installed, userFile } from "./installation";
import { jsonText, objectIn, textOf } from "./json";
import { lasting } from "./lasting-file";
import { EXTENSION_ID, extensionFeed } from "./services";
import { clock, surroundings } from "./surroundings";

/** Keeps the newest browser extension in a folder, and tells the browsers how it reaches quarn. */

const FIRST_CHECK = 60_000;
const CHECK_EVERY = 6 * 60 * 60_000;

/** The browsers by their folders in the person's own. */
const BROWSERS: Partial<Record<NodeJS.Platform, Record<string, string>>> = {
  darwin: {
    Chrome: "Library/Application Support/Google/Chrome",
    "Chrome Beta": "Library/Application Support/Google/Chrome Beta",
    "Chrome Canary": "Library/Application Support/Google/Chrome Canary",
    Chromium: "Library/Application Support/Chromium",
    Brave: "Library/Application Support/BraveSoftware/Brave-Browser",
    Edge: "Library/Application Support/Microsoft Edge",
    Vivaldi: "Library/Application Support/Vivaldi",
    Arc: "Library/Application Support/Arc/User Data",
  },
  linux: {
    Chrome: ".config/google-chrome",
    "Chrome Beta": ".config/google-chrome-beta",
    Chromium: ".config/chromium",
    Brave: ".config/BraveSoftware/Brave-Browser",
    Edge: ".config/microsoft-edge",
    Vivaldi: ".config/vivaldi",
  },
};

/**
 * `kept` stays empty until the first check reads the folder, and `latest` until a feed has been
 * read.
 */
const state = { kept: "", latest: "", checking: false, error: "", browsers: [] as string[] };

const supported = () => installed() && surroundings.platform in BROWSERS;

export const extensionFolder = () => userFile("browser-extension");

export const extensionState = (): ExtensionState => ({
  ...state,
  supported: supported(),
  folder: extensionFolder(),
  seen: contacts(),
  id: EXTENSION_ID,
});

export function startExtension() {
  if (!supported()) return;
  // The interval begins inside the timeout, so checks fall at one minute, then at six hours and
  // one minute, and so on.
  clock.setTimeout(() => {
    void checkExtension();
    clock.setInterval(checkExtension, CHECK_EVERY);
  }, FIRST_CHECK);
}

export async function checkExtension(): Promise<ExtensionState> {
  // A call during a running check gets the state as it stands instead of waiting. No await lies
  // between this test and setting the flag, so two checks can't both pass.
  if (!supported() || state.checking) return extensionState();
  state.checking = true;
  try {
    // Registration goes before the download, so browsers are served even when the site can't be
    // reached. `kept` must be read before `keepNewest`, which compares against it.
    state.browsers = await registerHost();
    state.kept = versionIn(extensionFolder());
    await keepNewest();
    state.error = "";
  } catch (error) {
    // What was reached before the failure stays: `latest` may say 2.0 while `kept` is still 1.0.
    state.error = messageOf(error);
  }
  state.checking = false;
  return extensionState();
}

/** Has every browser start the server program for the extension. Gives those that now do. */
async function registerHost(): Promise<string[]> {
  const manifest = jsonText({
    name: APP_ID,
    description: "quarn, for its browser extension",
    path: await lasting("bin", "quarn"),
    type: "stdio",
    allowed_origins: [`chrome-extension://${EXTENSION_ID}/`],
  });
  const browsers: string[] = [];
  for (const [browser, place] of Object.entries(BROWSERS[surroundings.platform] ?? {})) {
    const folder = join(app.getPath("home"), place);
    // A browser without its folder is passed over, so none is created for it.
    if (!existsSync(folder)) continue;
    const file = join(folder, "NativeMessagingHosts", `${APP_ID}.json`);
    try {
      const there = await readFile(file, "utf8").catch(() => "");
      // An unchanged manifest isn't written again, but its browser still counts as registered.
      if (there !== manifest) await replaceFile(file, manifest);
      browsers.push(browser);
    } catch {
      // The others can still have it.
    }
  }
  return browsers;
}

/** The version of the extension in a folder; empty when there is none. */
const versionIn = (folder: string) => textOf(readJson(join(folder, "manifest.json"))?.version);

async function keepNewest() {
  const { version, file, sha256 } = feedIn(
    await download("extension.json", "the extension's feed"),
  );
  state.latest = version;
  // With nothing kept, any announced version is fetched; otherwise an equal or older one ends
  // here.
  if (state.kept && !isNewer(version, state.kept)) return;

  const archive = await download(file, file);
  if (createHash("sha256").update(archive).digest("hex") !== sha256) {
    throw new Error(`${file} is not the file the feed names`);
  }
  const fresh = `${extensionFolder()}.new`;
  // Leftovers of an attempt that failed midway would otherwise mix with the new files.
  await rm(fresh, { recursive: true, force: true });
  await unpack(archive, fresh);
  // This also catches an archive without a readable manifest, whose version comes out empty.
  if (versionIn(fresh) !== version) {
    throw new Error(`the extension ${version} unpacked as something else`);
  }
  await replaceFolder(extensionFolder(), fresh);
  state.kept = version;
}

async function download(name: string, what: string): Promise<Uint8Array> {
  const answer = await fetch(`${extensionFeed()}/${name}`, { cache: "no-store" }).catch(
    (failure) => {
      throw inWords(failure, "the download site");
    },
  );
  if (answer.ok) return new Uint8Array(await answer.arrayBuffer());
  discard(answer);
  throw new Error(`the download site answered ${answer.status} for ${what}`);
}

function feedIn(content: Uint8Array) {
  const feed = objectIn(new TextDecoder().decode(content));
  const version = textOf(feed?.version);
  const file = textOf(feed?.file);
  const sha256 = textOf(feed?.sha256);
  // The name allows no slash, so "../quarn.zip" fails. The hash must be lowercase, as
  // `digest("hex")` gives it.
  if (!version || !/^[\w.-]+\.zip$/.test(file) || !/^[0-9a-f]{64}$/.test(sha256)) {
    throw new Error("the extension feed does not read");
  }
  return { version, file, sha256 };
}

/** Compares dotted numbers; a part that is missing or no number counts as 0. */
export function isNewer(version: string, than: string): boolean {
  const parts = (text: string) => text.split(".").map((part) => Number(part) || 0);
  const [a, b] = [parts(version), parts(than)];
  for (let at = 0; at < Math.max(a.length, b.length); at++) {
    // The first differing part decides: 1.2.10 against 1.2.9 gives 10 - 9 = 1, so it is newer,
    // though as text it would sort lower.
    const difference = (a[at] ?? 0) - (b[at] ?? 0);
    if (difference !== 0) return difference > 0;
  }
  return false;
}

/** Only plain files, and only inside the folder, whatever the archive names. */
async function unpack(archive: Uint8Array, folder: string) {
  const { unzipSync } = await import("fflate");
  for (const [name, content] of Object.entries(unzipSync(archive))) {
    if (name.endsWith("/")) continue;
    const file = resolve(folder, name);
    // "../escaped" resolves beside the folder and is refused here. An absolute name is too, since
    // `resolve` then drops the folder.
    if (relative(folder, file).startsWith(".."))
      throw new Error(`${name} lies outside the extension`);
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, content);
  }
}

/** When the extension was last heard of. The server program writes it down. */
function contacts(): ExtensionState["seen"] {
  // Without a record the list is empty. A contact with no usable time gets 0 and sorts last, the
  // latest coming first.
  const found = readJson(userFile("browser-extension-seen.json")) ?? {};
  return Object.entries(found as Record<string, { version?: unknown; at?: unknown } | null>)
    .map(([browser, contact]) => ({
      browser,
      version: String(contact?.version ?? ""),
      at: Number(contact?.at) || 0,
    }))
    .sort((a, b) => b.at - a.at);
}
