// Files come from anywhere, and a few thousand bytes can ask for hours of work or for all memory
// there is. So each is read in a process of its own, which ends when it takes too much.
import { fork } from "node:child_process";
import { existsSync, mkdirSync, rmSync } from "node:fs";
import { mkdtemp, readFile, rm, stat, writeFile } from "node:fs/promises";
import { availableParallelism, setPriority } from "node:os";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { ConnectError } from "@connectrpc/connect";
import { sha256 } from "../blobs";
import { once } from "../once";
import { ownProgram } from "../own-program";
import type { Quarn } from "../quarn";
import { invalid, refusal, sentenceOf, unkept } from "../refusals";
import type { READINGS } from "./file-reader";
import type { Keeper } from "./reading";

/** What this program is started with to read a file for another. */
export const READ = "read";

type Readings = typeof READINGS;
type Reading = keyof Readings;
type Outcome<R extends Reading> = Awaited<ReturnType<Readings[R]>>;

interface Order {
  reading: Reading;
  name: string;
  /** Where the file lies. Nothing else is opened for it. */
  path: string;
  /** Where to put the files that come of it, by their hashes. */
  folder: string;
}

type Answer = { outcome: unknown; files: string[] } | { refused: string };

interface Limits {
  bytes: number;
  seconds: number;
}

const MIB = 2 ** 20;

/** Large files may take more. The time is what the processor works at it, however busy it is. */
const limitsFor = (size: number): Limits => ({
  bytes: 1024 * MIB + 20 * size,
  seconds: 60 + (2 * size) / MIB,
});

const TOO_MUCH = "it takes more time or memory than quarn gives to one file";

/** Its file may have been replaced since this run began. */
const NO_START =
  "quarn could not start what reads it. Close quarn and open it again, then try again";

const AT_ONCE = Math.max(2, availableParallelism() / 2);

/** Reads the files that people hand in. */
class FileReaders {
  readonly #quarn: Quarn;
  readonly #folder: string;
  readonly #ends = new Set<() => void>();
  readonly #waiting: (() => void)[] = [];

  constructor(quarn: Quarn) {
    this.#quarn = quarn;
    this.#folder = join(quarn.folder, "reading");
    // What was being read when the program last ended.
    rmSync(this.#folder, { recursive: true, force: true });
    quarn.atEnd(() => {
      for (const end of this.#ends) end();
    });
  }

  /** Fails with a sentence for the person when the file cannot be read. */
  async read<R extends Reading>(
    reading: R,
    file: { name: string; sha256: string } | undefined,
  ): Promise<Outcome<R>> {
    const { blobs } = this.#quarn;
    if (!file) throw invalid("No file was named");
    const { name } = file;
    if (!blobs.has(file.sha256)) throw refusal(`${name} did not reach quarn: send it again`);
    if (!(await blobs.isWhole(file.sha256)))
      throw refusal(`${name} was damaged on the disk where quarn keeps it: send it again`);
    const path = blobs.path(file.sha256);
    const program = ownProgram();
    if (!program) return (await readNow({ reading, name, path }, { blobs })) as Outcome<R>;
    while (this.#ends.size >= AT_ONCE) await new Promise<void>((go) => this.#waiting.push(go));
    try {
      return await this.#readApart<R>(program, { reading, name, path });
    } catch (error) {
      if (existsSync(path) || !blobs.has(file.sha256)) throw error;
      // It has just moved.
      return this.read(reading, file);
    }
  }

  async #readApart<R extends Reading>(
    program: string,
    asked: Omit<Order, "folder">,
  ): Promise<Outcome<R>> {
    const stdio = ["ignore", "ignore", "ignore", "ipc"] as const;
    const child = fork(program, [READ], { serialization: "advanced", stdio: [...stdio] });
    const end = () => child.kill("SIGKILL");
    this.#ends.add(end);
    const answered = new Promise<Answer>((resolve, reject) => {
      child.once("message", resolve);
      child.once("exit", () => reject(unreadable(asked.name, TOO_MUCH)));
      child.on("error", () => reject(unreadable(asked.name, NO_START)));
    });
    // It may fail before anybody waits for it.
    answered.catch(() => {});
    let folder = "";
    try {
      mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
      folder = await mkdtemp(join(this.#folder, "file-"));
      child.send({ ...asked, folder } satisfies Order, () => {});
      const answer = await answered;
      if ("refused" in answer) throw invalid(answer.refused);
      for (const hash of answer.files) await this.#quarn.blobs.adopt(hash, join(folder, hash));
      return answer.outcome as Outcome<R>;
    } catch (error) {
      throw unkept(error);
    } finally {
      end();
      this.#ends.delete(end);
      this.#waiting.shift()?.();
      if (folder) await rm(folder, { recursive: true, force: true });
    }
  }
}

export const fileReaders = once((quarn) => new FileReaders(quarn));

const unreadable = (name: string, why: string) => invalid(`${name} could not be read: ${why}`);

/** The code that reads files is loaded by those who do so. */
async function readNow({ reading, name, path }: Omit<Order, "folder">, keeper: Keeper) {
  const { READINGS } = await import("./file-reader");
  const { Unreadable } = await import("../mesh/unreadable");
  try {
    return await READINGS[reading](name, await readFile(path), keeper);
  } catch (error) {
    if (error instanceof ConnectError) throw error;
    if (error instanceof Unreadable) throw unreadable(name, error.message);
    const { code } = error as NodeJS.ErrnoException;
    throw code ? unkept(error) : unreadable(name, "the file is damaged");
  }
}

/** Reads the file that this process was started for. */
export async function readForOther(): Promise<void> {
  const order = await new Promise<Order>((resolve) => process.once("message", resolve));
  const limits = limitsFor((await stat(order.path)).size);
  new Worker(`(${endOverLimits})(${JSON.stringify(limits)})`, { eval: true }).unref();
  // Whoever waits for calls to be answered comes first.
  setPriority(10);
  const files: string[] = [];
  const put = async (bytes: Uint8Array) => {
    const hash = sha256(bytes);
    await writeFile(join(order.folder, hash), bytes, { mode: 0o600, flush: true });
    files.push(hash);
    return hash;
  };
  const answer: Answer = await readNow(order, { blobs: { put } }).then(
    (outcome) => ({ outcome, files }),
    (error) => ({ refused: sentenceOf(error) }),
  );
  process.send?.(answer);
}

/** Runs in a thread beside the work, which may never pause. */
function endOverLimits({ bytes, seconds }: Limits): void {
  setInterval(() => {
    const { user, system } = process.cpuUsage();
    const isOver = process.memoryUsage.rss() > bytes || (user + system) / 1e6 > seconds;
    if (isOver) process.kill(process.pid, "SIGKILL");
  }, 100);
}
