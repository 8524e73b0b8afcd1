/*
 * Plays the account's sign-in for computers. A computer begins an attempt and gets a link and a
 * secret; the person opens the link and sends a name, which marks the attempt as ready; the
 * computer, polling meanwhile, then trades its secret for a token. Attempts live in memory, shared
 * by the page and the calls, while the token and the account's name are kept by the quarn behind
 * it. `origin` has to be set before the first attempt, as the link is built from it.
 */
import { randomBytes, randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import { Code, type HandlerContext, type ServiceImpl } from "@connectrpc/connect";
import type { CloudAccountService } from "../../protocol";
import { clientsOf, revoke } from "../../quarn/clients/clients";
import type { Quarn } from "../../quarn/quarn";
import { refusal } from "../../quarn/refusals";
import { escaped, webPage } from "../web-page";

const OPEN_MS = 10 * 60_000;
/**
 * In seconds, as a cookie's Max-Age counts them, whereas `OPEN_MS` is in milliseconds.
 */
const YEAR = 365 * 24 * 3600;

interface Attempt {
  /**
   * Goes to the computer alone and is not part of the link, so knowing the page's address is not
   * enough to fetch the token.
   */
  secret: string;
  device: string;
  expiresAt: number;
  /** The person has signed in on the page. */
  ready: boolean;
}

const page = (content: string) => webPage("mirelo", content);

/** How computers get onto the account: a page for the person, and the calls of the computer. */
export class SignIn {
  readonly #quarn: Quarn;
  readonly #attempts = new Map<string, Attempt>();
  /** Where the page is reached. */
  origin = "";

  constructor(quarn: Quarn) {
    this.#quarn = quarn;
  }

  readonly calls: ServiceImpl<typeof CloudAccountService> = {
    beginCloudSignIn: ({ deviceName }) => {
      const attemptId = randomUUID();
      const secret = randomBytes(16).toString("hex");
      const expiresAt = Date.now() + OPEN_MS;
      this.#attempts.set(attemptId, { secret, device: deviceName, expiresAt, ready: false });
      const signinUrl = `${this.origin}/signin/${attemptId}`;
      return { signinUrl, attemptId, secret, expiresAt: BigInt(expiresAt) };
    },
    pollCloudSignIn: ({ attemptId, secret }) => {
      const attempt = this.#attempts.get(attemptId);
      // An unknown attempt, a wrong secret and one past its ten minutes get the same answer, which
      // does not tell them apart.
      if (attempt?.secret !== secret || attempt.expiresAt < Date.now()) {
        throw refusal("there is no such sign-in", Code.NotFound);
      }
      if (!attempt.ready) return {};
      // The token is handed out once: a further poll with the same secret finds no attempt.
      this.#attempts.delete(attemptId);
      // The quarn behind the account knows its computers as it knows any that joined.
      const { access } = this.#quarn;
      return { ready: true, token: access.join(access.makeCode().code, attempt.device) };
    },
    revokeCloudCredential: (_request, context) => {
      const id = this.#quarn.access.idOf(this.#credentialOf(context));
      if (clientsOf(this.#quarn).has(id)) revoke(this.#quarn, id);
      else this.#quarn.access.forget(id);
      return {};
    },
    getCloudAccount: (_request, context) => {
      // Called for its refusal alone: a computer that is not signed in must not learn the name.
      this.#credentialOf(context);
      return { handle: this.#account.value };
    },
  };

  get #account() {
    return this.#quarn.note("account", "");
  }

  #credentialOf({ requestHeader }: HandlerContext): string | null {
    const credential = requestHeader.get("Authorization");
    if (this.#quarn.access.allows(credential)) return credential;
    throw refusal("this computer is not signed in", Code.Unauthenticated);
  }

  async show(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const attempt = this.#attempts.get(request.url?.slice("/signin/".length) ?? "");
    const headers = { "Content-Type": "text/html; charset=utf-8" };
    if (!attempt) {
      response.writeHead(404, headers).end(page("<p>This sign-in is over. Begin anew in quarn."));
      return;
    }
    if (request.method === "POST") {
      const name = new URLSearchParams(await text(request)).get("name") ?? "";
      this.#account.value = name;
      attempt.ready = true;
      // The name is encoded because a semicolon in it would end the cookie's value early. The form
      // decodes it to fill in the name next time.
      const kept = `name=${encodeURIComponent(name)}; Max-Age=${YEAR}; HttpOnly; SameSite=Lax`;
      response.writeHead(200, { ...headers, "Set-Cookie": kept });
      response.end(page("<p>You are signed in. This window closes by itself."));
      return;
    }
    const known = decodeURIComponent(
      /\bname=([^;]*)/.exec(request.headers.cookie ?? "")?.[1] ?? "",
    );
    const form = `<form method="post"><h1>Sign in</h1><label>Your name
      <input name="name" required autofocus value="${escaped(known)}"></label><button>Sign in</button></form>`;
    response.writeHead(200, headers).end(page(form));
  }
}
