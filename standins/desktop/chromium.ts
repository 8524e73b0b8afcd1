import { accessSync, constants, existsSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { delimiter, join } from "node:path";
import { type BrowserContext, type CDPSession, chromium } from "playwright-core";

const NAMES = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "chrome"];

export function findChromium(): string | undefined {
  if (process.env.QUARN_BROWSER) return process.env.QUARN_BROWSER;
  for (const folder of (process.env.PATH ?? "").split(delimiter)) {
    for (const name of NAMES) {
      try {
        accessSync(join(folder, name), constants.X_OK);
        return join(folder, name);
      } catch {
        // Not this one.
      }
    }
  }
  return undefined;
}

export interface Chromium {
  /** The profile that all windows of the application share. */
  profile: BrowserContext;
  system: CDPSession;
  /** The DevTools address, for programs that drive the pages. */
  address: string;
}

let settle: (chromium: Chromium) => void;
/** Windows may be made before Chromium runs; they wait for it here. */
export const running = new Promise<Chromium>((resolve) => {
  settle = resolve;
});

export async function startChromium(
  program: string,
  folder: string,
  headless: boolean,
  switches: string[],
): Promise<Chromium> {
  mkdirSync(folder, { recursive: true });
  const portFile = join(folder, "DevToolsActivePort");
  rmSync(portFile, { force: true });
  const profile = await chromium.launchPersistentContext(folder, {
    executablePath: program,
    headless,
    viewport: null,
    colorScheme: null,
    reducedMotion: null,
    acceptDownloads: true,
    // Chromium's own sandbox does not run for root.
    chromiumSandbox: process.getuid?.() !== 0,
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
    args: [
      "--remote-debugging-port=0",
      "--allow-file-access-from-files",
      "--host-resolver-rules=MAP *.localhost 127.0.0.1",
      ...switches,
    ],
  });
  const browser = profile.browser();
  if (!browser) throw new Error("Chromium gave no way to drive it.");
  const written = () => existsSync(portFile) && readFileSync(portFile, "utf8").includes("\n");
  while (!written()) await new Promise((done) => setTimeout(done, 5));
  const port = readFileSync(portFile, "utf8").split("\n", 1)[0];
  const started = {
    profile,
    system: await browser.newBrowserCDPSession(),
    address: `http://127.0.0.1:${port}`,
  };
  settle(started);
  return started;
}
