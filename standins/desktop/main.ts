import Module, { createRequire } from "node:module";
import { join, resolve } from "node:path";
import { app } from "./app";
import { findChromium, running, startChromium } from "./chromium";
import { pages } from "./contents";
import { desk, surroundings } from "./desk";
import { electron } from "./electron";
import { readOptions } from "./options";
import { openLoopback, schemesAreFixed } from "./scheme";

/** Ends with one sentence instead of a trace. */
function fail(sentence: string): never {
  console.error(sentence);
  process.exit(1);
}

async function main(): Promise<void> {
  const root = resolve(__dirname, "../..");
  const options = readOptions(process.argv.slice(2), root);
  Object.assign(desk, { root, ...options });
  surroundings.platform = options.platform;
  const chromium = findChromium();
  if (!chromium)
    fail("quarn needs Chromium or Chrome here. Install one, or name it in QUARN_BROWSER.");

  app.end = async (code) => {
    await running.then(({ profile }) => profile.close()).catch(() => {});
    process.exit(code);
  };
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const)
    process.on(signal, () => app.quit());

  pages.loopback = await openLoopback();
  process.argv = [process.execPath, root, ...options.launch];
  Object.defineProperty(process, "resourcesPath", { value: join(root, "resources") });
  (globalThis as Record<symbol, unknown>)[Symbol.for("quarn.surroundings")] = surroundings;
  const answers: Record<string, unknown> = { electron };
  const loader = Module as unknown as { _load(name: string, ...rest: unknown[]): unknown };
  const load = loader._load;
  loader._load = (name, ...rest) => answers[name] ?? load.call(loader, name, ...rest);
  createRequire(join(root, "package.json"))("./build/shell/main.cjs");

  schemesAreFixed();
  await startChromium(chromium, join(options.data, "browser"), options.headless, app.switches);
  app.becomeReady();
}

main().catch((error: unknown) =>
  fail(error instanceof Error ? (error.stack ?? "") : String(error)),
);
