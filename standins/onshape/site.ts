/*
 * Runs an HTTPS server on this computer that answers as the real site would, with its state held
 * in memory. A request is noted if it is for the interface, then matched to a login by its cookie.
 * Pages and the two session paths are served before the login check, and the rest must pass login,
 * token and busy checks in that order. Callers can change `person` and `busy` between requests and
 * read `asked` afterwards.
 */
import { randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { createServer } from "node:https";
import { json } from "node:stream/consumers";
import { listen } from "../listen";
import { certificateFor } from "./certificate";
import { documents, signIn } from "./pages";

export const HOST = "cad.onshape.com";

/** The one person who has a login here. */
interface Person {
  email: string;
  name: string;
  password: string;
  /** What Onshape wants besides the password: a second factor's code, or proof of not being a machine. */
  wants?: "OTP" | "RECAPTCHA";
}

/**
 * Pads to 24 digits: 1 becomes 23 zeros and a 1. Workspaces count from 101, apart from the
 * documents' own numbers.
 */
const id = (number: number) => String(number).padStart(24, "0");
const NAMES = ["Wall tool system", "Camera slider drive", "Kitchen herbs"];
const DOCUMENTS = NAMES.map((name, i) => ({
  id: id(i + 1),
  name,
  defaultWorkspace: { id: id(i + 101), name: "Main" },
}));

/** One grey point. */
const PICTURE = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGOoBwAAgQCATUMHHAAAAABJRU5ErkJggg==",
  "base64",
);

interface Asked {
  method: string;
  /** Without the version of the interface and the query. */
  path: string;
  at: number;
}

/** Onshape's site as far as quarn uses it: signing in, documents, their parts and pictures. */
export class OnshapeSite {
  person: Person = { email: "ida@example.com", name: "Ida Holm", password: "workshop" };
  asked: Asked[] = [];
  /** What is to be asked again only after so many seconds, by its path. */
  busy: Record<string, number> = {};
  /**
   * Keeps the promise rather than the port, so calls made before the server listens share one
   * opening.
   */
  private opened: Promise<number> | undefined;
  private logins = new Set<string>();
  private readonly server = createServer(certificateFor(HOST), async (request, response) => {
    try {
      await this.answer(request, response);
    } catch (error) {
      response.writeHead(500).end(String(error));
    }
  });

  /** Opens it when it is first needed, and gives its port. */
  open(): Promise<number> {
    // Without this the open server alone would keep the process running.
    this.server.unref();
    this.opened ??= listen(this.server);
    return this.opened;
  }

  close(): void {
    this.server.close();
    // `close` only stops new connections; those still open are ended here.
    this.server.closeAllConnections();
  }

  /** Signs everybody out, as Onshape does after a while. */
  endLogins(): void {
    // Browsers keep their cookies, but these match nothing now: data requests get 401, and the
    // session info 204.
    this.logins.clear();
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname, searchParams } = new URL(request.url ?? "/", `https://${HOST}`);
    const { method = "GET" } = request;
    // Both `/api/v10/documents` and `/api/documents` become `/api/documents`, the form that
    // `asked` and `busy` use.
    const path = pathname.replace(/^\/api\/(v\d+\/)?/, "/api/");
    // Noted before the checks, so refused requests are listed too.
    if (path.startsWith("/api/")) this.asked.push({ method, path, at: Date.now() });
    const cookies = new Map(
      (request.headers.cookie ?? "")
        .split("; ")
        .map((one) => one.split("=", 2) as [string, string]),
    );
    const signedIn = this.logins.has(cookies.get("login") ?? "");
    const page = (text: string) =>
      response.writeHead(200, { "Content-Type": "text/html; charset=utf-8" }).end(text);
    const json = (value: unknown) =>
      response.writeHead(200, { "Content-Type": "application/json" }).end(JSON.stringify(value));

    if (pathname === "/signin") {
      const { email, password } = this.person;
      const hint = `Sign in as ${email} with the password “${password}”.`;
      return void page(signIn(searchParams.get("email") ?? "", hint));
    }
    if (!path.startsWith("/api/")) {
      if (signedIn) page(documents(NAMES));
      else response.writeHead(302, { Location: "/signin" }).end();
      return;
    }
    if (path === "/api/users/session" && method === "POST") return this.signIn(request, response);
    if (path === "/api/users/sessioninfo") {
      const { name, email } = this.person;
      if (signedIn) json({ isGuest: false, name, email });
      else response.writeHead(204).end();
      return;
    }
    if (!signedIn) return void response.writeHead(401).end();
    const token = request.headers["x-xsrf-token"];
    // The cookie ends in `%3D` and the header must carry it decoded, ending in `=`; the raw cookie
    // text gets 403. GET needs no token.
    if (method !== "GET" && token !== decodeURIComponent(cookies.get("XSRF-TOKEN") ?? "")) {
      return void response.writeHead(403).end();
    }
    const seconds = this.busy[path];
    // Applies until the entry is changed; a missing entry or 0 lets the request through.
    if (seconds) return void response.writeHead(429, { "Retry-After": seconds }).end();
    if (path === "/api/documents") json({ items: DOCUMENTS });
    else if (path.startsWith("/api/parts/d/")) json([{ partId: "JHD", name: "Bracket" }]);
    else if (path.startsWith("/api/thumbnails/d/")) {
      response.writeHead(200, { "Content-Type": "image/png" }).end(PICTURE);
    } else response.writeHead(404).end();
  }

  private async signIn(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const given = (await json(request)) as Record<string, string>;
    const { email, password, wants } = this.person;
    const refuse = (headers = {}) => response.writeHead(401, headers).end();
    if (given.email !== email || given.password !== password) return void refuse();
    // Reached only with the right email and password. For "OTP" a code that is not empty is
    // enough, while "RECAPTCHA" is refused each time.
    if (wants && !(wants === "OTP" && given.totp)) {
      return void refuse({ "WWW-Authenticate": wants });
    }
    const login = randomBytes(16).toString("hex");
    this.logins.add(login);
    // The token's cookie lacks `HttpOnly`, so page scripts can read it, and its domain drops the
    // first label of `HOST`, giving `onshape.com`. The login cookie stays with the host itself.
    response.writeHead(200, {
      "Content-Type": "application/json",
      "Set-Cookie": [
        `login=${login}; Path=/; Secure; HttpOnly`,
        `XSRF-TOKEN=${login}%3D; Path=/; Secure; Domain=${HOST.split(".").slice(1).join(".")}`,
      ],
    });
    response.end("{}");
  }
}
