// Reaches Onshape through the application, which holds the person's login and sends one request
// after another. What is looked at first is asked for first; the rest is loaded ahead of time.
import { createHash } from "node:crypto";
import { mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { call } from "./connection";

const LOOK_AGAIN_MS = 5 * 60_000;
const TRY_AGAIN_MS = 5000;
const DOCUMENTS = 20;

interface Document {
  id: string;
  defaultWorkspace?: { id?: string };
}

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

class Onshape {
  readonly #url: string;
  readonly #secret: string;

  constructor(url: string, secret: string) {
    this.#url = url;
    this.#secret = secret;
  }

  ask(path: string, isBackground = false): Promise<Response> {
    const headers: Record<string, string> = { "x-quarn-secret": this.#secret };
    if (isBackground) headers["x-quarn-background"] = "1";
    return fetch(this.#url + path, { headers });
  }

  /** Comes back once the person's login is no longer as `signedIn` says, or after a while. */
  async isSignedIn(signedIn?: boolean): Promise<boolean> {
    const answer = await this.ask(`/status${signedIn === undefined ? "" : `?wait=${signedIn}`}`);
    if (!answer.ok) throw new Error(`the application answered ${answer.status}`);
    return ((await answer.json()) as { signedIn: boolean }).signedIn;
  }
}

/** Keeps a file under its name; the oldest go when there is no more room. */
function keep(folder: string, most: number, name: string, bytes: Uint8Array): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const file = createHash("sha256").update(name).digest("hex");
  writeFileSync(join(folder, file), bytes, { mode: 0o600 });
  const files = readdirSync(folder)
    .map((one) => ({ path: join(folder, one), ...statSync(join(folder, one)) }))
    .sort((a, b) => b.mtimeMs - a.mtimeMs);
  let total = 0;
  for (const { path, size } of files) {
    total += size;
    if (total > most) rmSync(path, { force: true });
  }
}

/** How much the person lets quarn ask by itself; nothing when that cannot be known. */
async function eagerness(): Promise<string> {
  type Settings = { onshape?: { eagerness?: string } };
  const { onshape } = await call<Settings>("SettingsService/GetSettings").catch(
    () => ({}) as Settings,
  );
  return onshape?.eagerness?.replace("ONSHAPE_EAGERNESS_", "") ?? "";
}

/** Loads ahead what the person is likely to want: the documents opened last. */
async function lookAround(onshape: Onshape, withPictures: boolean): Promise<void> {
  const answer = await onshape.ask(`/api/v6/documents?limit=${DOCUMENTS}`);
  if (!answer.ok) return;
  const { items = [] } = (await answer.json()) as { items?: Document[] };
  const { QUARN_ONSHAPE_KEEP: folder, QUARN_ONSHAPE_KEEP_MAX: most } = process.env;
  // All at once: the application puts them in order.
  await Promise.all(
    items.map(async ({ id, defaultWorkspace }) => {
      const place = `d/${id}/w/${defaultWorkspace?.id ?? ""}`;
      const [picture] = await Promise.all([
        withPictures ? onshape.ask(`/api/v6/thumbnails/${place}/s/300x170`) : undefined,
        onshape.ask(`/api/v6/parts/${place}`, true),
      ]);
      if (picture?.ok && folder)
        keep(folder, Number(most), place, new Uint8Array(await picture.arrayBuffer()));
    }),
  );
}

/** Tells the quarn in use whether the person is signed in, for as long as this program runs. */
class Home {
  #open: AbortController | undefined;

  async tell(signedIn: boolean): Promise<void> {
    const { QUARN_SERVER: server, QUARN_TOKEN: token } = process.env;
    const before = this.#open;
    this.#open = new AbortController();
    const { signal } = this.#open;
    try {
      const answer = await fetch(`${server}/agent${signedIn ? "?signed-in" : ""}`, {
        headers: { Authorization: `Bearer ${token}` },
        signal,
      });
      // Only now, so that the quarn never thinks this program gone.
      before?.abort();
      // It goes on until one of the two ends it.
      await answer.arrayBuffer();
    } catch (error) {
      if (!signal.aborted) console.error("telling the quarn in use:", error);
    }
  }
}

export async function runAgent(): Promise<void> {
  const { QUARN_ONSHAPE_URL: url, QUARN_ONSHAPE_SECRET: secret } = process.env;
  if (!url || !secret) {
    console.log("the application offers no way to Onshape");
    // Ending would only have it started again.
    await new Promise(() => setInterval(() => {}, 1 << 30));
    return;
  }
  const onshape = new Onshape(url, secret);
  const home = new Home();
  let signedIn = await onshape.isSignedIn().catch(() => false);
  void home.tell(signedIn);
  let looked = { at: 0, level: "" };
  for (;;) {
    try {
      const level = signedIn ? await eagerness() : "";
      const isDue = Date.now() - looked.at > LOOK_AGAIN_MS || level !== looked.level;
      if (isDue && (level === "NORMAL" || level === "EAGER")) {
        looked = { at: Date.now(), level };
        await lookAround(onshape, level === "EAGER");
      }
      const next = await onshape.isSignedIn(signedIn);
      if (next !== signedIn) console.log(next ? "signed in to Onshape" : "signed out of Onshape");
      if (next && !signedIn) looked.at = 0;
      signedIn = next;
      void home.tell(signedIn);
    } catch (error) {
      console.error(`Onshape: ${error instanceof Error ? error.message : error}`);
      await wait(TRY_AGAIN_MS);
    }
  }
}
