import { readdirSync, readlinkSync } from "node:fs";
import { homedir } from "node:os";
import { basename, join, parse, resolve, sep } from "node:path";
import { textIn } from "./files";

/**
 * A network drive that has stopped answering keeps all that is read from it waiting. Node has four
 * threads for files and for the names of servers, so it is read in one of them, step by step.
 */

/** How long a drive may take for one step. One whose disks were asleep takes a while to wake them. */
const PATIENCE = 30_000;

/** Does one step of a read: looks at a file, or takes a piece of it. */
type Step = <T>(read: () => Promise<T>) => Promise<T>;

/** Does steps one after another. While one is not answered, all others fail. */
export function oneByOne(drive: string): Step {
  let last: Promise<unknown> = Promise.resolve();
  let isSilent = false;
  const trouble = () => new Error(`${basename(drive) || drive} does not answer`);

  async function take<T>(read: () => Promise<T>): Promise<T> {
    if (isSilent) throw trouble();
    const done = read();
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<never>((_, fail) => {
      timer = setTimeout(() => {
        isSilent = true;
        fail(trouble());
      }, PATIENCE);
    });
    const answered = () => {
      clearTimeout(timer);
      isSilent = false;
    };
    done.then(answered, answered);
    return Promise.race([done, late]);
  }

  return (read) => {
    const turn = last.then(() => take(read));
    last = turn.catch(() => {});
    return turn;
  };
}

const drives = new Map<string, Step>();

/** How to read what lies at a path. */
export function stepsAt(path: string): Step {
  const drive = networkDrive(path);
  if (!drive) return (read) => read();
  const steps = drives.get(drive) ?? oneByOne(drive);
  drives.set(drive, steps);
  return steps;
}

/** The network drive that a path leads to, if any. It is found without a look at the drive itself. */
export function networkDrive(path: string): string | undefined {
  if (process.platform === "win32") {
    const { root } = parse(path);
    return root.toLowerCase() === parse(homedir()).root.toLowerCase() ? undefined : root;
  }
  const mounted = mountedNow();
  if (mounted.length === 0) return undefined;
  const left = path.split(sep);
  let at: string = sep;
  for (let links = 0; left.length > 0 && links < MOST_LINKS; ) {
    const next = join(at, left.shift() ?? "");
    if (mounted.includes(next)) return next;
    const target = linkAt(next);
    if (target === undefined) {
      at = next;
    } else {
      links++;
      left.unshift(...resolve(at, target).split(sep));
      at = sep;
    }
  }
  return undefined;
}

/** They may lead in a circle. */
const MOST_LINKS = 40;

function linkAt(path: string): string | undefined {
  try {
    return readlinkSync(path);
  } catch {
    return undefined;
  }
}

/** How long the list of drives counts: whoever reads a folder asks for each thing in it. */
const KNOWN_MS = 1000;

let known = { at: Number.NEGATIVE_INFINITY, drives: [] as string[] };

function mountedNow(): string[] {
  const now = performance.now();
  if (now - known.at > KNOWN_MS) known = { at: now, drives: networkDrives() };
  return known.drives;
}

const OVER_NETWORK = /^(nfs|cifs|smb|9p|afs|autofs|ceph|davfs|fuse\.)/;

/** Where this computer has drives that may be the network's. */
function networkDrives(): string[] {
  // It does not tell how they are connected.
  if (process.platform === "darwin")
    return readdirSync("/Volumes", { withFileTypes: true })
      .filter((volume) => volume.isDirectory())
      .map(({ name }) => join("/Volumes", name));
  return textIn("/proc/self/mounts")
    .split("\n")
    .map((line) => line.split(" "))
    .filter(([, , type = ""]) => OVER_NETWORK.test(type))
    .map(([, place = ""]) =>
      place.replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(Number.parseInt(code, 8))),
    );
}
