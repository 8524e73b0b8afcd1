import { randomBytes, randomInt } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { Code } from "@connectrpc/connect";
import { sha256 } from "../blobs";
import { replaceFile } from "../keeping/replace-file";
import { plain, type Records } from "../records";
import { refusal } from "../refusals";

const CODE_MS = 10 * 60_000;
const TRIES = 5;

const TOKEN = /^[0-9a-f]{64}$/;
const newToken = () => randomBytes(32).toString("hex");
const tokenIn = (authorization: string | null | undefined) =>
  /^Bearer (.+)$/.exec(authorization ?? "")?.[1] ?? "";

const hashOf = (token: string) => sha256(Buffer.from(token));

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
  /** Computers that joined, by the hash of their token. */
  readonly #joined;
  #code: { code: string; expiresAt: number; tries: number } | undefined;

  constructor(quarn: Called) {
    this.#quarn = quarn;
    this.#own = hashOf(ownToken(quarn.folder));
    this.#joined = quarn.records.table("joined", plain<{ id: string; name: string; at: number }>());
  }

  allows(authorization: string | null | undefined): boolean {
    // Hashes are compared, so the time it takes tells nothing of a token.
    const hash = hashOf(tokenIn(authorization));
    return hash === this.#own || this.#joined.has(hash);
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

  /** The computer of this id may call no more. */
  forget(id: string): void {
    this.#joined.delete(id);
  }

  makeCode(): { code: string; expiresAt: number } {
    const code = String(randomInt(1_000_000)).padStart(6, "0");
    this.#code = { code, expiresAt: Date.now() + CODE_MS, tries: 0 };
    return this.#code;
  }

  /** Gives a token for a code, which then holds no more. */
  join(code: string, name: string): string {
    const open = this.#code;
    if (!open || open.expiresAt < Date.now() || open.tries >= TRIES) {
      this.#code = undefined;
      throw refusal("There is no open code: make a new one", Code.PermissionDenied);
    }
    if (open.code !== code) {
      open.tries++;
      throw refusal("That is not the code", Code.PermissionDenied);
    }
    this.#code = undefined;
    const token = newToken();
    this.#joined.put({ id: hashOf(token), name, at: Date.now() });
    return token;
  }
}
