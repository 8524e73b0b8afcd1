import { type ChildProcess, spawn } from "node:child_process";
import { accessSync, constants, existsSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { createInterface } from "node:readline";
import { parseArgs } from "node:util";
import { holdFolder } from "../quarn/keeping/folder-lock";
import { lacksX11, ON_X11 } from "../shell/x11";
import { electron } from "./electron";
import { endWithUs } from "./end-with-us";
import { hasScreen, openScreen } from "./screen";
import { run, sift, type Way } from "./starting";
import { provideFor } from "./system-packages";
import { build } from "./targets";

/** What the simulated quarn holds at its first start. */
const SEEDS = ["demo", "empty", "large"];

/** Whether an application started from here works in the folder now. */
async function isInUse(folder: string): Promise<boolean> {
  if (!existsSync(folder)) return false;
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
  else if (code) console.error(`quarn ended by itself. ${said} may say why.`);
  process.exit(code ?? (signal === "SIGTERM" ? 0 : 1));
}

// Also when this command is killed.
endWithUs();
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    /** Sign in to an account, at a service of one's own. */
    account: { type: "boolean", default: false },
    /** As on a new computer. */
    fresh: { type: "boolean", default: false },
    seed: { type: "string" },
    data: { type: "string" },
  },
});
const { account, fresh, data: given } = values;
const seed = values.seed ?? (fresh ? "empty" : "demo");
if (!SEEDS.includes(seed)) throw new Error(`--seed is one of ${SEEDS.join(", ")}.`);
const data = resolve(given ?? (fresh ? "data/fresh" : "data/quarn"));
if (fresh && !given && !(await isInUse(data))) rmSync(data, { recursive: true, force: true });
try {
  mkdirSync(data, { recursive: true });
  accessSync(data, constants.W_OK);
} catch {
  throw new Error(`quarn cannot keep its data in ${data}.`);
}
const said = join(data, "chromium.log");
if (!(await isInUse(data))) rmSync(said, { force: true });
// For as long as this command runs. Whoever starts a second application only calls the first one.
await holdFolder(data, 0).catch(() => {});
// An empty record makes this computer a quarn of its own.
const config = join(data, "config.json");
if (!fresh && !existsSync(config)) writeFileSync(config, "{}\n", { mode: 0o600 });

const env: NodeJS.ProcessEnv = { ...process.env, QUARN_SIMULATION_SEED: seed };
// Terminals of some editors hand this on, and Electron would be a bare Node.
delete env.ELECTRON_RUN_AS_NODE;

if (account) Object.assign(env, await makersServices());

const program = electron(true);
const isSeen = hasScreen();
provideFor(program, !isSeen);
await build(["pages", "shell", "quarn", "engine"]);
if (!isSeen) {
  const screen = await openScreen();
  env.DISPLAY = screen;
  console.error(
    `There is no screen, so quarn runs on one in memory. Look at a page with "npm run look -- /printers printers.png", or at all of it over VNC with "x11vnc -display ${screen}". Ctrl+C ends it.`,
  );
}

function start(...switches: string[]) {
  const args = [...switches, ".", `--user-data-dir=${data}`, ...positionals];
  const child = spawn(program, args, { stdio: ["inherit", "inherit", "pipe"], env });
  sift(child.stderr, said);
  return child;
}
const onX11 = lacksX11(positionals) ? [ON_X11] : [];
const bare: Way = {
  start: () => start(...onX11, "--no-sandbox"),
  instead: "This system does not let Electron set up its sandbox, so quarn goes on without it.",
};
const usual: Way = { start: () => start(...onX11) };
if (process.getuid?.() === 0) await follow([bare]);
else await follow(process.platform === "linux" ? [usual, bare] : [usual]);
