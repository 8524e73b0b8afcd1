/** The port of a quarn whose address names none. */
const QUARN_PORT = 7850;

const TYPED = /^(\[[0-9a-f:.]+\]|[^\s:/?#@[\]]+)(?::(\d{1,5}))?(\/.*)?$/i;

/**
 * The address of a quarn as a person types it, made whole: "192.168.1.20" becomes
 * "http://192.168.1.20:7850". Empty when it is no address.
 */
export function quarnAddress(typed: string): string {
  const text = typed.trim();
  const scheme = /^([a-z][a-z0-9+.-]*):\/\//i.exec(text)?.[1]?.toLowerCase();
  if (scheme) return scheme === "http" || scheme === "https" ? originForm(text) : "";
  const [, host, port = QUARN_PORT, path = ""] = TYPED.exec(text) ?? [];
  return host ? originForm(`http://${host}:${port}${path}`) : "";
}

/** Scheme, host, port and path, without the slashes at its end. */
function originForm(address: string): string {
  if (!URL.canParse(address)) return "";
  const { protocol, hostname, host, pathname } = new URL(address);
  return hostname && `${protocol}//${host}${pathname.replace(/\/+$/, "")}`;
}

/** The six digits of a pairing code, typed with or without blanks and hyphens; else empty. */
export function joinCode(typed: string): string {
  const digits = typed.replace(/[\s-]/g, "");
  return /^\d{6}$/.test(digits) ? digits : "";
}
