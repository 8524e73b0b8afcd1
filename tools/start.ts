import { type ChildProcess, spawn } from "node:child_process";
import { accessSync, constants, existsSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { createInterface } from "node:readline";
import { isTaken } from "../standins/desktop/instance";
import { endWithUs } from "../standins/desktop/keeper";
import { hasDisplay, taker } from "../standins/desktop/options";
import { holdFolder } from "../standins/quarn/keeping/folder-lock";
import { browser } from "./browser";
import { electron, switches } from "./electron";
import { run, type Way } from "./starting";
import { build } from "./targets";

/** What the simulated quarn holds at its first start. */
const SEEDS = ["demo", "empty", "large"];

/** Whether an application started from here, on Electron or not, works in the folder now. */
async function isInUse(folder: string): Promise<boolean> {
  if (!existsSync(folder)) return false;
  if (await isTaken(folder)) return true;
  const release = await holdFolder(folder, 0).catch(() => undefined);
  release?.();
  return !release;
}

/** Starts what the maker runs for everybody, and gives what has the application use it. */
async function makersServices(): Promise<NodeJS.ProcessEnv> {
  await build(["account", "quarn"]);
  const child = spawn(process.execPath, ["build/account/main.cjs", resolve("data/account")], {
    stdio: ["pipe", "pipe", "inherit"],
  });
  for await (const line of createInterface({ input: child.stdout })) return JSON.parse(line);
  throw new Error("There is no account service to sign in at.");
}

/** Runs the application, and ends it with this command, whichever way the command ends. */
async function follow(ways: Way[]): Promise<void> {
  let running: ChildProcess | undefined;
  let isWanted = true;
  const end = () => {
    isWanted = false;
    running?.kill("SIGTERM");
  };
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, end);
  process.on("exit", end);
  const { code, signal, error } = await run(
    ways,
    () => isWanted,
    (child) => {
      running = child;
    },
  );
  if (error) console.error(`quarn could not be started: ${error.message}`);
  process.exit(code ?? (signal === "SIGTERM" ? 0 : 1));
}

// Also when this command is killed.
endWithUs();
const args = process.argv.slice(2);
const { flag, value } = taker(args);
const drive = flag("--drive");
const account = flag("--account");
const fresh = flag("--fresh");
const seed = value("--seed") ?? (fresh ? "empty" : "demo");
if (!SEEDS.includes(seed)) throw new Error(`--seed is one of ${SEEDS.join(", ")}.`);
const given = value("--data");
const data = resolve(given ?? (fresh ? "data/fresh" : "data/quarn"));
if (fresh && !given && !(await isInUse(data))) rmSync(data, { recursive: true, force: true });
try {
  mkdirSync(data, { recursive: true });
  accessSync(data, constants.W_OK);
} catch {
  throw new Error(`quarn cannot keep its data in ${data}.`);
}
// For as long as this command runs. Whoever starts a second application only calls the first one.
await holdFolder(data, 0).catch(() => {});
// An empty record makes this computer a quarn of its own.
const config = join(data, "config.json");
if (!fresh && !existsSync(config)) writeFileSync(config, "{}\n", { mode: 0o600 });

const env: NodeJS.ProcessEnv = { ...process.env, QUARN_SIMULATION_SEED: seed };
// Terminals of some editors hand this on, and Electron would be a bare Node.
delete env.ELECTRON_RUN_AS_NODE;

if (account) Object.assign(env, await makersServices());
// What only the stand-in for the desktop can do.
const played = drive || args.some((one) => one === "--platform" || one === "--dark");
const program = played || !hasDisplay() ? undefined : electron();

async function onChromium(): Promise<ChildProcess> {
  await build();
  const unseen = drive || !hasDisplay();
  const child = spawn(
    process.execPath,
    ["build/desktop/main.cjs", ...(unseen ? ["--drive"] : []), "--data", data, ...args],
    { stdio: ["inherit", "pipe", "inherit"], env: { ...env, QUARN_BROWSER: browser() } },
  );
  createInterface({ input: child.stdout }).on("line", (line) => {
    if (drive || !unseen) return console.log(line);
    const { browser: address } = JSON.parse(line) as { browser: string };
    console.error(
      `There is no display, so its windows are hidden. Look at one with "npm run look -- /printers printers.png", or open them from a Chromium's chrome://inspect at ${address}. Ctrl+C ends it.`,
    );
  });
  return child;
}

function onElectron(electron: string): Way[] {
  const start = (...more: string[]) =>
    spawn(electron, [...switches(args), ...more, ".", `--user-data-dir=${data}`, ...args], {
      stdio: "inherit",
      env,
    });
  const bare: Way = {
    start: () => start("--no-sandbox"),
    instead: "This system does not let Electron set up its sandbox, so quarn goes on without it.",
  };
  if (process.getuid?.() === 0) return [bare];
  return process.platform === "linux" ? [{ start }, bare] : [{ start }];
}

if (program) await build(["pages", "shell", "quarn"]);
else if (!drive) console.error("Without Electron's program here, quarn runs on Chromium.");
await follow([
  ...(program ? onElectron(program) : []),
  {
    start: onChromium,
    instead: "Electron's program ends at once here, so quarn runs on Chromium.",
  },
]);
