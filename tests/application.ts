import { type ChildProcessByStdio, spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import type { Readable } from "node:stream";
import { type Browser, chromium, type Page } from "playwright-core";
import type { Navigation } from "../bridge/navigation";
import { endWithUs } from "../standins/desktop/keeper";

// Tests that are stopped halfway leave no application behind.
endWithUs();

export interface Start {
  seed?: "demo" | "empty" | "large";
  /** As on a new computer: no settings file, so no quarn is hosted. */
  fresh?: boolean;
  /** A build that lies elsewhere. */
  program?: string;
  /** A folder to go on with; none makes a new one that goes with the application. */
  data?: string;
  options?: string[];
  /** Files or a link handed over at launch. */
  launch?: string[];
  /** Where that happens. */
  folder?: string;
  /** One that is ending, which may start this one itself once it has. */
  after?: Application;
  /** Its quarn listens where others on the network look for one. */
  isFound?: boolean;
  /** More of the environment that it runs in. */
  env?: Record<string, string>;
}

interface Addresses {
  browser: string;
  desktop: string;
  server: string;
  secret: string;
}

export interface Application {
  data: string;
  /** The addresses of the next that it, or one that it has started, says. */
  addresses(): Promise<Addresses>;
  /** The main window's page. */
  window: Page;
  /** The tray panel's page. */
  panel: Page;
  server: string;
  /** Tells the desktop what the person or the system does, or asks what it was told. */
  desktop<T = unknown>(action: Record<string, unknown>): Promise<T>;
  /** Steers the simulated server program. */
  simulation<T = unknown>(action: Record<string, unknown>): Promise<T>;
  /** Sends the main window to a route, as a link does, and waits until it has gone there. */
  go(route: Navigation): Promise<void>;
  /** Has the server refuse the next call of a method, `held` until it is released. */
  refuse(method: string, message: string, held?: "held"): Promise<void>;
  /** Has the server answer the next call of a method only once it is released. */
  hold(method: string): Promise<void>;
  release(): Promise<void>;
  close(): Promise<void>;
}

function page(browser: Browser, name: string): Page {
  const pages = browser.contexts().flatMap((context) => context.pages());
  const found = pages.find((one) => one.url().endsWith(`#${name}`));
  if (!found) throw new Error(`The page "${name}" did not open.`);
  return found;
}

/** Those that have not been closed. */
export const running = new Set<Application>();

let started = 0;
/** One that starts again finds its own port free: no other test ever takes it. */
const ownPort = () => 20_000 + 100 * Number(process.env.VITEST_POOL_ID ?? 0) + (started++ % 100);

/** Reads the addresses that a program says, one application's at a time. */
function addressesOf(child: ChildProcessByStdio<null, Readable, Readable>) {
  let said = "";
  child.stderr.on("data", (chunk) => {
    said = (said + chunk).slice(-4000);
  });
  const lines = createInterface({ input: child.stdout })[Symbol.asyncIterator]();
  return async (): Promise<Addresses> => {
    const { value } = await lines.next();
    if (!value) throw new Error(`The application ended before it could be driven.\n${said}`);
    return JSON.parse(value);
  };
}

/** Starts the real application with a data folder, ports and a simulated quarn of its own. */
export async function openApplication(start: Start = {}): Promise<Application> {
  const data = start.data ?? mkdtempSync(join(tmpdir(), "quarn-"));
  mkdirSync(data, { recursive: true });
  if (!start.fresh) {
    try {
      writeFileSync(join(data, "config.json"), "{}\n", { mode: 0o600, flag: "wx" });
      if (!start.isFound) {
        mkdirSync(join(data, "host"), { mode: 0o700 });
        writeFileSync(join(data, "host", "host.json"), JSON.stringify({ port: ownPort() }));
      }
    } catch {
      // A folder that was used before keeps its settings.
    }
  }
  const child = spawn(
    process.execPath,
    [
      start.program ?? "build/desktop/main.cjs",
      "--drive",
      "--data",
      data,
      ...(start.options ?? []),
      ...(start.launch ?? []),
    ],
    {
      stdio: ["ignore", "pipe", "pipe"],
      cwd: start.folder,
      env: {
        ...process.env,
        WAYLAND_DISPLAY: "",
        QUARN_SIMULATION_SEED: start.seed ?? "demo",
        ...start.env,
      },
    },
  );
  const ended = new Promise<void>((done) => child.once("exit", () => done()));
  const stop = async () => {
    child.kill("SIGTERM");
    await ended;
    if (!start.data) rmSync(data, { recursive: true, force: true, maxRetries: 5 });
  };
  const addresses = addressesOf(child);
  try {
    const { after } = start;
    const at = await (after ? Promise.any([addresses(), after.addresses()]) : addresses());
    const ask = async (address: string, action: Record<string, unknown>) => {
      const answer = await fetch(address, {
        method: "POST",
        headers: { authorization: `Bearer ${at.secret}`, "content-type": "application/json" },
        body: JSON.stringify(action),
      });
      const text = await answer.text();
      if (!answer.ok) throw new Error(`${JSON.stringify(action)}: ${answer.status} ${text}`);
      return text ? JSON.parse(text) : undefined;
    };
    // The driver's own defaults would put a light theme over the desktop's.
    const browser = await chromium.connectOverCDP(at.browser, { noDefaults: true });
    const main = page(browser, "window");
    /** A computer that was new at first has its quarn only later. */
    const quarn = async () => at.server || (await main.evaluate(() => window.quarn.info())).server;
    const simulation = async (action: Record<string, unknown>) =>
      ask(`${await quarn()}/simulation`, action);
    const application: Application = {
      data,
      addresses,
      server: at.server,
      window: main,
      panel: page(browser, "panel"),
      desktop: (action) => ask(at.desktop, action),
      simulation,
      refuse: (method, message, held) =>
        simulation({ next: { method, hold: Boolean(held), refuse: { message } } }),
      hold: (method) => simulation({ next: { method, hold: true } }),
      release: () => simulation({ release: true }),
      go: (route) =>
        main.evaluate(
          (to) =>
            new Promise<void>((done) => {
              window.quarn.onNavigate((text) => text === to && done());
              window.quarn.openWindow(to);
            }),
          route,
        ),
      async close() {
        running.delete(application);
        await browser.close();
        await stop();
      },
    };
    running.add(application);
    return application;
  } catch (error) {
    await stop();
    throw error;
  }
}
