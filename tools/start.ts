import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import {
  accessSync,
  constants,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { join, resolve } from "node:path";
import { createInterface } from "node:readline";
import { isTaken } from "../standins/desktop/instance";
import { endWithUs } from "../standins/desktop/keeper";
import { hasDisplay, taker } from "../standins/desktop/options";
import { browser } from "./browser";
import { build } from "./targets";

/** What the simulated quarn holds at its first start. */
const SEEDS = ["demo", "empty", "large"];

/** Electron's program, fetched at its first use; none where it cannot be had. */
function electron(): string | undefined {
  if (process.env.QUARN_DESKTOP === "chromium") return undefined;
  const folder = "node_modules/electron";
  const program = () => {
    const named = join(folder, "path.txt");
    if (!existsSync(named)) return undefined;
    const file = join(folder, "dist", readFileSync(named, "utf8"));
    return existsSync(file) ? file : undefined;
  };
  if (program()) return program();
  console.error("Fetching Electron's program (once)…");
  spawnSync(process.execPath, [join(folder, "install.js")], {
    stdio: ["ignore", "ignore", "ignore"],
    timeout: 10 * 60_000,
  });
  return program();
}

/** Starts what the maker runs for everybody, and gives what has the application use it. */
async function makersServices(): Promise<NodeJS.ProcessEnv> {
  await build(["account"]);
  const child = spawn(process.execPath, ["build/account/main.cjs", resolve("data/account")], {
    stdio: ["pipe", "pipe", "inherit"],
  });
  for await (const line of createInterface({ input: child.stdout })) return JSON.parse(line);
  throw new Error("There is no account service to sign in at.");
}

/** Ends the application with this command, whichever way the command ends. */
function follow(child: ChildProcess): void {
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
    process.on(signal, () => child.kill("SIGTERM"));
  }
  process.on("exit", () => child.kill("SIGTERM"));
  child.on("error", (error) => {
    console.error(`quarn could not be started: ${error.message}`);
    process.exit(1);
  });
  child.on("exit", (code, signal) => process.exit(code ?? (signal === "SIGTERM" ? 0 : 1)));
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
if (fresh && !given && !(await isTaken(data))) rmSync(data, { recursive: true, force: true });
try {
  mkdirSync(data, { recursive: true });
  accessSync(data, constants.W_OK);
} catch {
  throw new Error(`quarn cannot keep its data in ${data}.`);
}
// An empty record makes this computer a quarn of its own.
const config = join(data, "config.json");
if (!fresh && !existsSync(config)) writeFileSync(config, "{}\n", { mode: 0o600 });

const env: NodeJS.ProcessEnv = { ...process.env, QUARN_SIMULATION_SEED: seed };

if (account) Object.assign(env, await makersServices());
// What only the stand-in for the desktop can do.
const played = drive || args.some((one) => one === "--platform" || one === "--dark");
const program = played || !hasDisplay() ? undefined : electron();
await build(program ? ["pages", "shell", "quarn"] : undefined);
if (program) {
  const root = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
  follow(
    spawn(program, [...root, ".", `--user-data-dir=${data}`, ...args], { stdio: "inherit", env }),
  );
} else {
  const unseen = drive || !hasDisplay();
  if (!drive) console.error("Without Electron's program here, quarn runs on Chromium.");
  const child = spawn(
    process.execPath,
    ["build/desktop/main.cjs", ...(unseen ? ["--drive"] : []), "--data", data, ...args],
    { stdio: ["inherit", "pipe", "inherit"], env: { ...env, QUARN_BROWSER: browser() } },
  );
  follow(child);
  createInterface({ input: child.stdout }).on("line", (line) => {
    if (drive || !unseen) return console.log(line);
    const { browser: address } = JSON.parse(line) as { browser: string };
    console.error(
      `There is no display, so its windows are hidden. Look at one with "npm run look -- /printers printers.png", or open them from a Chromium's chrome://inspect at ${address}. Ctrl+C ends it.`,
    );
  });
}
