import { textOf } from "../json";
import type { OnshapeAnswer } from "./requests";

/** Onshape wants a login for what it was asked. */
export const looksSignedOut = ({ status, contentType, url }: OnshapeAnswer): boolean =>
  status === 401 ||
  status === 403 ||
  /^https?:\/\/[^/]+\/signin/.test(url) ||
  // A page instead of data.
  (status === 200 && contentType.startsWith("text/html"));

export type Session = { signedIn: boolean; name: string };

/** Who is signed in; nothing when the answer does not tell. */
export function readSessionInfo(answer: OnshapeAnswer): Session | undefined {
  const nobody = { signedIn: false, name: "" };
  if (looksSignedOut(answer) || answer.status === 204) return nobody;
  if (answer.status !== 200) return undefined;
  let info: Record<string, unknown>;
  try {
    info = JSON.parse(Buffer.from(answer.body).toString("utf8")) ?? {};
  } catch {
    return undefined;
  }
  if (info.isGuest !== false) return nobody;
  const full = [info.firstName, info.lastName].map(textOf).filter(Boolean).join(" ");
  return { signedIn: true, name: textOf(info.name) || full || textOf(info.email) };
}
