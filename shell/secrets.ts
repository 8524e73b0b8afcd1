import { randomBytes, timingSafeEqual } from "node:crypto";
import { safeStorage } from "electron";
import { surroundings } from "./surroundings";

export const makeSecret = () => randomBytes(32).toString("hex");

/** Compares them in a time that does not tell how much of the given one is right. */
export function isSecret(given: string, secret: string): boolean {
  const [a, b] = [Buffer.from(given), Buffer.from(secret)];
  return a.length === b.length && timingSafeEqual(a, b);
}

/** Seals a secret for a file; gives none where the system does not really keep secrets. */
export function seal(secret: string): string | undefined {
  try {
    return canSeal() ? safeStorage.encryptString(secret).toString("base64") : undefined;
  } catch {
    return undefined;
  }
}

/** Without a keyring, Linux only hides secrets from a glance. */
function canSeal(): boolean {
  if (!safeStorage.isEncryptionAvailable()) return false;
  if (surroundings.platform !== "linux") return true;
  return !["basic_text", "unknown"].includes(safeStorage.getSelectedStorageBackend());
}

/** Empty when it no longer opens. */
export function unseal(sealed: string): string {
  try {
    return safeStorage.decryptString(Buffer.from(sealed, "base64"));
  } catch {
    return "";
  }
}
