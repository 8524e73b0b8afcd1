import { createHash, createHmac, randomBytes, randomInt, timingSafeEqual } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { Code } from "@connectrpc/connect";
import { sha256 } from "../blobs";
import { replaceFile } from "../keeping/replace-file";
import type { Records } from "../records";
import { refusal } from "../refusals";
import { plain } from "../table";

const CODE_MS = 10 * 60_000;
const TRIES = 5;

const TOKEN = /^[0-9a-f]{64}$/;
const newToken = () => randomBytes(32).toString("hex");
const tokenIn = (authorization: string | null | undefined) =>
  /^Bearer (.+)$/.exec(authorization ?? "")?.[1] ?? "";

const hashOf = (token: string) => sha256(Buffer.from(token));

/** Compares secrets in a time that tells nothing of them. */
function isSame(a: string, b: string): boolean {
  const [one, other] = [a, b].map((text) => createHash("sha256").update(text).digest());
  return one !== undefined && other !== undefined && timingSafeEqual(one, other);
}

/** The token of this computer's own application, in a file that only its owner can read. */
function ownToken(folder: string): string {
  const path = join(folder, "app.token");
  const kept = existsSync(path) ? readFileSync(path, "utf8").trim() : "";
  // One that was damaged might open nothing any more.
  if (TOKEN.test(kept)) return kept;
  const token = newToken();
  replaceFile(path, token);
  return token;
}

interface Invitation {
  code: string;
  expiresAt: number;
  /** Wrong ones. */
  tries: number;
  /** The computer that joined with it. */
  joinedBy?: string;
}

/** A computer, by the hash of its token. */
interface Joined {
  id: string;
  name: string;
  at: number;
}

/** The quarn that is called. */
interface Called {
  folder: string;
  records: Records;
  identity: { name: string };
}

/** Who may call, and how another computer gets to. */
export class Access {
  readonly #quarn: Called;
  readonly #own: string;
  readonly #joined;
  #invitation: Invitation | undefined;

  constructor(quarn: Called) {
    this.#quarn = quarn;
    this.#own = hashOf(ownToken(quarn.folder));
    this.#joined = quarn.records.table("joined", plain<Joined>(), (joined) => {
      // Only now is its token kept, and the code used up.
      if (joined && this.#invitation) this.#invitation.joinedBy = joined.name;
    });
  }

  allows(authorization: string | null | undefined): boolean {
    // Those of the others are looked up by a hash, which tells nothing of a token either.
    const hash = hashOf(tokenIn(authorization));
    return isSame(hash, this.#own) || this.#joined.has(hash);
  }

  /** The name of the computer that calls. */
  nameOf(authorization: string | null | undefined): string {
    const joined = this.#joined.get(hashOf(tokenIn(authorization)));
    return joined?.name || this.#quarn.identity.name;
  }

  /** Tells the computers that call apart. */
  idOf(authorization: string | null | undefined): string {
    return hashOf(tokenIn(authorization));
  }

  /** Shows a computer, by the hash of its id, that it is known here: nobody else has that id. */
  prove(computer: string, words: string): string {
    const joined = this.#joined.list().find(({ id }) => hashOf(id) === computer);
    if (!joined) throw refusal("This computer is not joined to this quarn", Code.PermissionDenied);
    return createHmac("sha256", joined.id).update(words).digest("hex");
  }

  /** The computer of this id may call no more. */
  forget(id: string): void {
    this.#joined.delete(id);
  }

  makeCode(): { code: string; expiresAt: number } {
    const code = String(randomInt(1_000_000)).padStart(6, "0");
    this.#invitation = { code, expiresAt: Date.now() + CODE_MS, tries: 0 };
    return this.#invitation;
  }

  /** The invitation that a computer can still follow. */
  get #open(): Invitation | undefined {
    const last = this.#invitation;
    const isOver = !last || last.joinedBy !== undefined || last.tries >= TRIES;
    return isOver || last.expiresAt < Date.now() ? undefined : last;
  }

  /** Whether any other computer may call, or is on its way. */
  get isShared(): boolean {
    return this.#joined.size > 0 || this.#open !== undefined;
  }

  /** Whether a code was used up before its time, and by whom. */
  check(code: string): { gone: boolean; joinedBy: string } {
    const last = this.#invitation;
    if (last?.code !== code) return { gone: true, joinedBy: "" };
    const { joinedBy, tries } = last;
    return { gone: joinedBy !== undefined || tries >= TRIES, joinedBy: joinedBy ?? "" };
  }

  /** Gives a token for a code, which then holds no more. */
  join(code: string, name: string): string {
    const open = this.#open;
    if (!open) throw refusal("There is no open code: make a new one", Code.PermissionDenied);
    if (!isSame(open.code, code)) {
      open.tries++;
      throw refusal("That is not the code", Code.PermissionDenied);
    }
    const token = newToken();
    this.#joined.put({ id: hashOf(token), name, at: Date.now() });
    return token;
  }
}
