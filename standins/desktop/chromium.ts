import { spawn } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { BrowserContext, CDPSession, Page } from "playwright-core";
import { way } from "./network";
import { playwright } from "./playwright";

interface Chromium {
  /** The profile that all windows of the application share. */
  profile: BrowserContext;
  system: CDPSession;
  /** Makes a window of its own in that profile. */
  newPage(): Promise<Page>;
  /** The DevTools address, for programs that drive the pages; empty while a person does. */
  address: string;
}

let settle: (chromium: Chromium) => void;
/** Windows may be made before Chromium runs; they wait for it here. */
export const running = new Promise<Chromium>((resolve) => {
  settle = resolve;
});

async function addressIn(portFile: string): Promise<string> {
  for (;;) {
    const written = existsSync(portFile) ? readFileSync(portFile, "utf8") : "";
    // The second line tells that the first is whole.
    if (written.includes("\n")) return `http://127.0.0.1:${written.split("\n", 1)[0]}`;
    await new Promise((done) => setTimeout(done, 5));
  }
}

/** What an empty window shows before its page is loaded. */
const EMPTY = "--app=data:text/html,<title>quarn</title>";

/**
 * Parts of a browser that Electron does without: the lists under its address field alone took more of
 * the computer at a start than the application. The later switch counts, so Playwright's stand here too.
 */
const WITHOUT = [
  "WebUIOmniboxPopup",
  "WebUIOmniboxAimPopup",
  "AimEnabled",
  "AvoidCorsURLLoaderRestartOnRedirect",
  "AvoidUnnecessaryBeforeUnloadCheckSync",
  "DestroyProfileOnBrowserClose",
  "HttpsFirstBalancedModeAutoEnable",
  "HttpsUpgrades",
  "LensOverlay",
  "MediaRouter",
  "NetworkTimeServiceQuerying",
  "OptimizationHints",
  "PaintHolding",
  "PreconnectToSearch",
  "SpareRendererForSitePerProcess",
  "SuppressFullscreenFromUnfocusedView",
  "TcpPortRandomizationWin",
  "ThirdPartyStoragePartitioning",
];

export async function startChromium(
  program: string,
  folder: string,
  { drive, headless }: { drive: boolean; headless: boolean },
  switches: string[],
): Promise<Chromium> {
  mkdirSync(folder, { recursive: true });
  const portFile = join(folder, "DevToolsActivePort");
  rmSync(portFile, { force: true });
  // Chromium's own sandbox does not run for root, and it would say so in every window.
  const root = process.getuid?.() === 0;
  const profile = await playwright().chromium.launchPersistentContext(folder, {
    executablePath: program,
    headless,
    viewport: null,
    colorScheme: null,
    reducedMotion: null,
    acceptDownloads: true,
    proxy: await way,
    chromiumSandbox: !root,
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
    ignoreDefaultArgs: headless ? [] : ["about:blank", "--enable-automation"],
    args: [
      ...(drive || headless ? ["--remote-debugging-port=0"] : []),
      "--allow-file-access-from-files",
      `--disable-features=${WITHOUT.join()}`,
      ...(headless
        ? ["--host-resolver-rules=MAP *.localhost 127.0.0.1"]
        : [EMPTY, ...(root ? ["--test-type"] : [])]),
      ...switches,
    ],
  });
  const browser = profile.browser();
  if (!browser) throw new Error("Chromium gave no way to drive it.");
  const address = drive || headless ? await addressIn(portFile) : "";
  const system = await browser.newBrowserCDPSession();

  const spare = headless ? [] : profile.pages();
  const open = async () => {
    if (headless) {
      await system.send("Target.createTarget", { url: "about:blank", newWindow: true });
    } else {
      // Only this way Chromium opens windows without tabs and an address.
      const args = [
        `--user-data-dir=${folder}`,
        EMPTY,
        ...(root ? ["--no-sandbox", "--test-type"] : []),
      ];
      spawn(program, args, { stdio: "ignore" });
    }
  };
  // One after the other, to know which page is whose.
  let making: Promise<unknown> = Promise.resolve();
  const newPage = () => {
    const made = making.then(async () => {
      const first = spare.shift();
      if (first) return first;
      const [page] = await Promise.all([profile.waitForEvent("page"), open()]);
      return page;
    });
    making = made.catch(() => {});
    return made;
  };
  const started = { profile, system, newPage, address };
  settle(started);
  return started;
}
