import { BEYOND_REACH } from "../../bridge/beyond-reach";
import { FRAYED, MENDABLE } from "../../bridge/headers";
import { config, isHost } from "../config";
import { discard } from "../discard";
import { fileTrouble } from "../file-trouble";
import { type NetworkTrouble, networkFailure, troubleOf } from "../network-trouble";
import { hostTrouble } from "../server/host";

/**
 * Errors made on the way between a caller and the server: protocol answers of our own that a
 * protocol client reads like the server's, told apart by their headers.
 */

export const BRIDGE = "the app's bridge for the command line";
const PROXY = "the proxy between quarn and the account server";
export const ACCOUNT = "the account server";
export const STANDALONE = "the quarn server";

/** The server's name in messages, as this computer reaches it now. */
export const serverHop = () => (config().account ? ACCOUNT : STANDALONE);

const STREAM_TYPE = "application/connect+";
const PROTOCOL_TYPES = ["application/json", "application/proto", STREAM_TYPE];

export const isStream = (type: string) => type.startsWith(STREAM_TYPE);

/** How the caller must be answered. */
interface Caller {
  /** The content type of its request. */
  type: string;
  /** The server's name, where the server is what failed. */
  hop: string;
}

interface ErrorOnTheWay extends Caller {
  code?: "unavailable" | "unauthenticated" | "permission_denied";
  /** Trying again may help. */
  mendable?: boolean;
}

function errorOnTheWay(hop: string, what: string, told: ErrorOnTheWay): Response {
  const { type, code = "unavailable", mendable } = told;
  const error = { code, message: sentence(hop, what) };
  const headers = new Headers({ [FRAYED]: hop });
  if (mendable) headers.set(MENDABLE, "1");
  if (isStream(type)) {
    headers.set("Content-Type", type);
    return new Response(endOfStream({ error }), { status: 200, headers });
  }
  headers.set("Content-Type", "application/json");
  return new Response(JSON.stringify(error), { status: 503, headers });
}

const sentence = (hop: string, what: string) =>
  `${hop.charAt(0).toUpperCase()}${hop.slice(1)} ${what}`;

function endOfStream(message: object): Uint8Array<ArrayBuffer> {
  const text = new TextEncoder().encode(JSON.stringify(message));
  const frame = new Uint8Array(5 + text.length);
  frame[0] = 2;
  new DataView(frame.buffer).setUint32(1, text.length);
  frame.set(text, 5);
  return frame;
}

interface Reason {
  why: string;
  mendable: boolean;
}

const REASONS: Partial<Record<NetworkTrouble, Reason>> = {
  refused: { why: "connection refused", mendable: false },
  dropped: { why: "the connection dropped", mendable: true },
  late: { why: "timed out", mendable: true },
  offline: { why: "this computer is offline", mendable: true },
  "no host": { why: "no such host", mendable: false },
};

export const messageOf = (failure: unknown) =>
  fileTrouble(failure) ?? (failure instanceof Error ? failure.message : String(failure));

function reason(failure: unknown): Reason {
  const cause = networkFailure(failure);
  const trouble = troubleOf(failure);
  return (
    (trouble && REASONS[trouble]) ?? {
      why: messageOf(cause ?? failure) || (cause?.code ?? "unknown"),
      mendable: false,
    }
  );
}

/** Nobody listens where this computer's own program would: that has said why it ended. */
function beyondReach(failure: unknown): string {
  const own = isHost(config()) && troubleOf(failure) === "refused" ? hostTrouble() : "";
  if (own) return `does not run on this computer. ${own}`;
  return `${BEYOND_REACH} (${reason(failure).why})`;
}

/** The same failure with a message that can be shown; any but a network failure has one already. */
export function inWords(failure: unknown, hop = serverHop()): unknown {
  const cause = networkFailure(failure);
  if (!cause) return failure;
  return new Error(sentence(hop, beyondReach(failure)), { cause });
}

function unreachable(failure: unknown, caller: Caller): Response {
  const { mendable } = reason(failure);
  return errorOnTheWay(caller.hop, beyondReach(failure), { ...caller, mendable });
}

/** A call that was not passed on; `hop` is who gave up when the network is not to blame. */
export function failed(failure: unknown, hop: string, caller: Caller): Response {
  return networkFailure(failure)
    ? unreachable(failure, caller)
    : errorOnTheWay(hop, `failed to pass the call on: ${messageOf(failure)}`, caller);
}

const between = (low: number, status: number, high: number) => low <= status && status <= high;

/** The answer itself when it is the server's own, else an error that tells who answered instead. */
export function described(answer: Response, caller: Caller): Response {
  const { status, headers } = answer;
  const type = headers.get("Content-Type") ?? "";
  const denied = status === 401 || status === 403;
  if (PROTOCOL_TYPES.some((known) => type.startsWith(known)) || !(denied || status >= 500))
    return answer;

  discard(answer);
  const { hop } = caller;
  if (denied) {
    const code = status === 401 ? "unauthenticated" : "permission_denied";
    return errorOnTheWay(hop, `refused this computer's token (${status})`, { ...caller, code });
  }
  const mendable = between(502, status, 504) || between(520, status, 530);
  if (headers.get("Server")?.toLowerCase() === "cloudflare" || headers.has("CF-Ray"))
    return errorOnTheWay(PROXY, cloudflareSays(status), { ...caller, mendable });
  const length = headers.get("Content-Length");
  const size = length ? `${length} bytes` : "size not given";
  const what = `answered ${status} with something that is not quarn's answer (${type || "no type"}, ${size})`;
  return errorOnTheWay(hop, what, { ...caller, mendable });
}

function cloudflareSays(status: number): string {
  switch (status) {
    case 524:
      return "(Cloudflare) gave up: the account server took more than 100 seconds to answer (524)";
    case 522:
    case 504:
      return `(Cloudflare) could not get an answer from the account server in time (${status})`;
    case 521:
    case 523:
    case 530:
      return `(Cloudflare) cannot reach the account server: it is down or restarting (${status})`;
    case 502:
    case 503:
      return `(Cloudflare) got no usable answer from the account server: it may be restarting (${status})`;
    default:
      return `(Cloudflare) answered ${status}`;
  }
}
