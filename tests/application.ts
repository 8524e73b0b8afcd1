import type { ChildProcess } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import type { Navigation } from "../bridge/navigation";
import type { Driven } from "../standins/desktop/main";
import { endWithUs } from "../tools/end-with-us";
import { runs } from "../tools/install.mjs";
import { removeFolder } from "../tools/remove-folder";
import { launch, type Start } from "./launch";
import { connect, pageOf } from "./pages";

// Tests that are stopped halfway leave no application behind.
endWithUs();

export interface Application {
  data: string;
  /** Settles once its process has ended. */
  ended: Promise<void>;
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

/** Those that have not been closed. */
export const running = new Set<Application>();

let started = 0;
/** One that starts again finds its own port free: no other test ever takes it. */
const ownPort = () => 20_000 + 100 * Number(process.env.VITEST_POOL_ID ?? 0) + (started++ % 100);

/** How long an application may take until it can be driven, on a very busy computer. */
const START_MS = 240_000;

/**
 * Waits until the application in a data folder can be driven. That may be another process than the one
 * that was started: one that is ending starts the next itself.
 */
async function driven(data: string, child: ChildProcess): Promise<Driven> {
  let said = "";
  for (const stream of [child.stdout, child.stderr]) {
    stream?.on("data", (chunk) => {
      said = (said + chunk).slice(-4000);
    });
  }
  const file = join(data, "driven.json");
  const until = Date.now() + START_MS;
  while (!existsSync(file)) {
    if (child.exitCode || child.signalCode || Date.now() > until) {
      throw new Error(`The application cannot be driven.\n${said}`);
    }
    await new Promise((done) => setTimeout(done, 20));
  }
  return JSON.parse(readFileSync(file, "utf8"));
}

function isRunning(id: number): boolean {
  // One that has ended stays on Linux's list until its parent, or whoever stands in for it, looks.
  const about = `/proc/${id}/cmdline`;
  return runs(id) && !(existsSync(about) && readFileSync(about, "utf8") === "");
}

export async function hasEnded(id: number): Promise<void> {
  while (isRunning(id)) await new Promise((done) => setTimeout(done, 20));
}

/** Starts the real application with a data folder, ports and a simulated quarn of its own. */
export async function openApplication(start: Start = {}): Promise<Application> {
  const data = start.data ?? mkdtempSync(join(tmpdir(), "quarn-"));
  mkdirSync(data, { recursive: true });
  rmSync(join(data, "driven.json"), { force: true });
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
  const child = await launch(data, start);
  let stop = async () => {
    child.kill("SIGKILL");
  };
  try {
    const at = await driven(data, child);
    const headers = { authorization: `Bearer ${at.secret}`, "content-type": "application/json" };
    const ask = async (address: string, action: Record<string, unknown>) => {
      const answer = await fetch(address, {
        method: "POST",
        headers,
        body: JSON.stringify(action),
      });
      const text = await answer.text();
      if (!answer.ok) throw new Error(`${JSON.stringify(action)}: ${answer.status} ${text}`);
      return text ? JSON.parse(text) : undefined;
    };
    const ended = hasEnded(at.process);
    stop = async () => {
      await ask(at.desktop, { do: "end" }).catch(() => {});
      await ended;
      if (!start.data) await removeFolder(data);
    };
    const browser = await connect(data);
    const main = await pageOf(browser, "window");
    /** A computer that was new at first has its quarn only later. */
    const quarn = async () => at.server || (await main.evaluate(() => window.quarn.info())).server;
    const simulation = async (action: Record<string, unknown>) =>
      ask(`${await quarn()}/simulation`, action);
    const application: Application = {
      data,
      ended,
      server: at.server,
      window: main,
      panel: await pageOf(browser, "panel"),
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
