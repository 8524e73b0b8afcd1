import { stat } from "node:fs/promises";
import { basename, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { isOpenable } from "../bridge/file-names";
import type { Navigation } from "../bridge/navigation";
import { ONSHAPE } from "../bridge/onshape";
import { startedBy } from "./app-image";
import { patiently } from "./patiently";

/** Passed by the system when it starts the application at login. */
export const AT_LOGIN = "--at-login";

/** What a later launch hands to the one that runs: the system may reorder its own copy. */
export interface Launch {
  program: string;
  args: string[];
  folder: string;
}

/** How this process was launched. */
export const thisLaunch = (): Launch => ({
  program: startedBy(),
  args: process.argv.slice(1),
  folder: process.cwd(),
});

/** On its way to the one that runs, Electron loses data with a zero byte beside a white one. */
export const packed = (launch: Launch) => ({ launch: encodeURIComponent(JSON.stringify(launch)) });

export const unpacked = (data: unknown): Launch | undefined => {
  const { launch } = Object(data);
  return typeof launch === "string" ? JSON.parse(decodeURIComponent(launch)) : undefined;
};

const isLink = (argument: string) => argument.startsWith("quarn://");

/** The first link among the arguments of a launch. */
export const linkIn = (args: string[]): string => args.find(isLink) ?? "";

/** The files to open among them. `folder` is where that launch was made. */
export async function filesIn(args: string[], folder: string): Promise<string[]> {
  const paths = args
    .filter((argument) => !argument.startsWith("-") && !isLink(argument))
    .map((argument) => resolve(folder, pathOf(argument)))
    .filter((path) => isOpenable(basename(path)));
  const found = await Promise.all(paths.map(isFile));
  return paths.filter((_, index) => found[index]);
}

/** File managers hand over addresses. */
function pathOf(argument: string): string {
  if (!argument.startsWith("file://")) return argument;
  try {
    return fileURLToPath(argument);
  } catch {
    // It lies on another computer.
    return "";
  }
}

/** How long a window waits for a file that it is to open. */
const FOUND_MS = 1000;

/** What is there and cannot be looked at counts too: whoever opens it is told why. */
const isFile = patiently(
  (path) =>
    stat(path).then(
      (found) => found.isFile(),
      (error) => !["ENOENT", "ENOTDIR"].includes(Object(error).code),
    ),
  FOUND_MS,
  () => true,
);

const HOSTS = [
  "onshape",
  "uid",
  "entry",
  "part",
  "bed",
  "beds",
  "job",
  "printers",
  "queue",
  "library",
  "history",
  "notifications",
  "settings",
];

const ID = "[0-9a-f]{24}";
const DOCUMENT = new RegExp(`^/documents/${ID}(/[wvm]/${ID}(/e/${ID})?)?$`);
const SEGMENTS = /^(\/[A-Za-z0-9_-]{1,64}){0,2}$/;

/** The page a quarn:// link leads to; none when it is no link of ours. */
export function routeOf(link: string): Navigation | undefined {
  if (!URL.canParse(link)) return undefined;
  const { protocol, host, pathname, search } = new URL(link);
  if (protocol !== "quarn:" || !HOSTS.includes(host)) return undefined;
  const rest = pathname.replace(/\/$/, "");

  if (host === "onshape") {
    if (rest && !DOCUMENT.test(rest)) return undefined;
    return `/bed/new?${new URLSearchParams({ onshape: rest && ONSHAPE + rest })}`;
  }
  if (host === "beds") return "/library/beds";
  if (!SEGMENTS.test(rest)) return undefined;
  if (host === "entry" || host === "part") {
    const [, id, more] = rest.split("/");
    if (!id || more) return undefined;
    return host === "entry" ? `/bed/new?entry=${id}` : `/library/parts/${id}`;
  }
  return `/${host}${rest}${search}`;
}

/** What a start was asked for, and how it came about. */
export interface Start {
  files: string[];
  link: string;
  /** There after a restart for an update: whether the window was open before it. */
  afterUpdate?: { open: boolean };
  /** The window was asked for while starting; empty when at no particular route. */
  wanted?: Navigation | "";
  atLogin: boolean;
  platform: NodeJS.Platform;
}

interface Opening {
  route: Navigation;
  minimized?: boolean;
}

/** Where the main window opens at start, if it does. `home` is its route when none was asked for. */
export function openingAt(home: Navigation, start: Start): Opening | undefined {
  if (start.files.length > 0) return { route: home };
  const linked = routeOf(start.link);
  if (linked) return { route: linked };
  if (start.afterUpdate) return start.afterUpdate.open ? { route: home } : undefined;
  if (start.wanted !== undefined) return { route: start.wanted || home };
  if (!start.atLogin) return { route: home };
  return start.platform === "darwin" ? undefined : { route: home, minimized: true };
}
