import { net } from "electron";

/** What happened on the way to somebody. Each caller has words of its own for it. */
export type NetworkTrouble = "refused" | "dropped" | "late" | "offline" | "no way" | "no host";

/** By the codes of the system, and of the HTTP client where they begin with "UND". */
const TROUBLES: Record<string, NetworkTrouble> = {
  ECONNREFUSED: "refused",
  ECONNRESET: "dropped",
  ECONNABORTED: "dropped",
  EPIPE: "dropped",
  UND_ERR_SOCKET: "dropped",
  UND_ERR_DESTROYED: "dropped",
  ETIMEDOUT: "late",
  UND_ERR_CONNECT_TIMEOUT: "late",
  UND_ERR_HEADERS_TIMEOUT: "late",
  UND_ERR_BODY_TIMEOUT: "late",
  ENETUNREACH: "offline",
  ENETDOWN: "offline",
  ENETRESET: "offline",
  // The name server cannot be asked, while a wrong name gives ENOTFOUND.
  EAI_AGAIN: "offline",
  EHOSTUNREACH: "no way",
  ENOTFOUND: "no host",
};

/** The HTTP client says "fetch failed" for everything and keeps what happened as the cause. */
export function networkFailure(failure: unknown): (Error & { code: string }) | undefined {
  const cause = failure instanceof Error ? failure.cause : undefined;
  return cause instanceof Error && "code" in cause && typeof cause.code === "string"
    ? (cause as Error & { code: string })
    : undefined;
}

export function troubleOf(failure: unknown): NetworkTrouble | undefined {
  const trouble = TROUBLES[networkFailure(failure)?.code ?? ""];
  // Without a network, macOS and Windows know no name at all.
  return trouble === "no host" && !net.isOnline() ? "offline" : trouble;
}
