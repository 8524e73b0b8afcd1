import type { IncomingMessage, ServerResponse } from "node:http";
import { Topic } from "../../protocol";
import { once } from "../once";
import type { Quarn } from "../quarn";

export interface Status {
  /** An agent of this quarn reaches Onshape. */
  connected: boolean;
  signedIn: boolean;
  agent: string;
  detail: string;
}

const ALONE: Status = {
  connected: false,
  signedIn: false,
  agent: "",
  detail: "No computer of this quarn reaches Onshape.",
};

/**
 * What this quarn reaches Onshape through: the agents of the applications that use it, each of which
 * keeps a request open for as long as it runs and the person's login is as it said.
 */
class Reach {
  readonly #quarn: Quarn;
  readonly #agents = new Map<ServerResponse, Status>();
  /** What whoever drives the simulation has it be. */
  readonly #played;

  constructor(quarn: Quarn) {
    this.#quarn = quarn;
    this.#played = quarn.note<Partial<Status>>("onshape", {});
  }

  get status(): Status {
    const agents = [...this.#agents.values()];
    const best = agents.findLast(({ signedIn }) => signedIn) ?? agents.at(-1) ?? ALONE;
    return { ...best, ...this.#played.value };
  }

  play(status: Partial<Status>): Status {
    this.#played.value = Object.keys(status).length ? { ...this.#played.value, ...status } : {};
    this.#tell();
    return this.status;
  }

  /** An agent says whether the person is signed in, and stays. */
  hear(request: IncomingMessage, response: ServerResponse, agent: string): void {
    const signedIn = request.url?.endsWith("?signed-in") ?? false;
    const detail = signedIn ? "" : `Nobody is signed in to Onshape on ${agent}.`;
    this.#agents.set(response, { connected: true, signedIn, agent, detail });
    response.on("close", () => {
      this.#agents.delete(response);
      this.#tell();
    });
    response.writeHead(200).flushHeaders();
    this.#tell();
  }

  #told = "";

  #tell(): void {
    const now = JSON.stringify(this.status);
    if (now === this.#told || this.#quarn.isClosed) return;
    this.#told = now;
    this.#quarn.changes.tell(Topic.ONSHAPE);
    this.#quarn.changes.send();
  }
}

export const reachOf = once((quarn) => new Reach(quarn));
