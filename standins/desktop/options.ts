import { resolve } from "node:path";

interface Options {
  /** Answer a program that drives the application: one line on standard output, dialogs answered from outside. */
  drive: boolean;
  data: string;
  platform: NodeJS.Platform;
  /** As a build that was installed, which keeps itself up to date and opens at login. */
  installed: boolean;
  /** The `app.asar` of a build that was packaged, to be run instead of the sources' own. */
  archive: string | undefined;
  dark: boolean;
  headless: boolean;
  /** Hosts of the outside world, and the loopback ports that play them. */
  hosts: [host: string, port: number][];
  /** What the application itself was launched with. */
  launch: string[];
  /** The other arguments. */
  own: string[];
}

const PLATFORMS = ["darwin", "win32", "linux"];

export function hasDisplay(): boolean {
  if (process.platform !== "linux") return true;
  return Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

/** Takes options out of a command's arguments; what is left is for the program it starts. */
export const taker = (args: string[]) => ({
  flag(name: string): boolean {
    const at = args.indexOf(name);
    if (at >= 0) args.splice(at, 1);
    return at >= 0;
  },
  value(name: string): string | undefined {
    const at = args.indexOf(name);
    if (at < 0) return undefined;
    const [, given] = args.splice(at, 2);
    if (!given) throw new Error(`${name} needs a value.`);
    return given;
  },
});

export function readOptions(args: readonly string[], root: string): Options {
  const left = [...args];
  const { flag, value } = taker(left);
  const platform = value("--platform") ?? process.platform;
  if (!PLATFORMS.includes(platform))
    throw new Error(`--platform is one of ${PLATFORMS.join(", ")}.`);
  const hosts: Options["hosts"] = [];
  for (let played = value("--host"); played; played = value("--host")) {
    const [host = "", port] = played.split("=");
    if (!Number(port)) throw new Error("--host is a name and a port, as example.com=8000.");
    hosts.push([host, Number(port)]);
  }
  const headed = flag("--headed");
  const headless = flag("--headless");
  const drive = flag("--drive");
  const installed = flag("--installed");
  const archive = value("--archive");
  const dark = flag("--dark");
  const data = resolve(value("--data") ?? resolve(root, "data/quarn"));
  return {
    drive,
    data,
    platform: platform as NodeJS.Platform,
    installed: installed || archive !== undefined,
    archive: archive && resolve(archive),
    dark,
    hosts,
    headless: headless || (!headed && (drive || !hasDisplay())),
    launch: left,
    own: args.filter((one) => !left.includes(one)),
  };
}
