import { randomUUID } from "node:crypto";
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { dirname, resolve } from "node:path";
import { app } from "electron";
import { PRIVATE, textIn } from "./files";
import { userFile } from "./installation";
import { type Launch, packed } from "./launch";

/**
 * More than 32 KB on their way to the one that runs have Electron end that one, with all that is not
 * saved. So a launch that was asked for much leaves that in a file, and starts anew with its name.
 */

/** The command line goes along as well, so this counts twice. */
const ROOM = 12_000;
const LEFT = "--asked=";

const leftFile = (name: string) => userFile("launches", `${name}.json`);

const leftIn = (args: string[]) =>
  args.find((argument) => argument.startsWith(LEFT))?.slice(LEFT.length);

/** The launch to start anew with, where this one is too long to be handed over. */
export function shortened(launch: Launch): Launch | undefined {
  const { args } = launch;
  if (leftIn(args) || packed(launch).launch.length <= ROOM) return undefined;
  const name = randomUUID();
  mkdirSync(dirname(leftFile(name)), { recursive: true });
  writeFileSync(leftFile(name), JSON.stringify(args), { mode: PRIVATE });
  return { ...launch, args: [...switchesIn(launch), LEFT + name] };
}

/** The arguments that say how the program runs, and not what it opens. */
export function switchesIn({ args, folder }: Launch): string[] {
  // A run from the sources has Electron's own first, up to the application's folder.
  const own = args.findIndex((argument) => resolve(folder, argument) === app.getAppPath());
  const isSwitch = (argument: string) => argument.startsWith("-") && !argument.startsWith(LEFT);
  return args.filter((argument, at) => at <= own || isSwitch(argument));
}

/** All that a launch was asked for. What it has left in a file is there once. */
export function argsOf({ args }: Launch): string[] {
  const name = leftIn(args);
  if (!name || !/^[\w-]+$/.test(name)) return args;
  const left = textIn(leftFile(name));
  rmSync(leftFile(name), { force: true });
  return left ? JSON.parse(left) : args;
}
