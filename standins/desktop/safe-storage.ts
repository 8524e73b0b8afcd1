/*
 * Seals text with AES-256-GCM under a key that is made at first use and kept in a file. Both
 * directions read the key anew at each call, so `desk.sealing` decides each time whether sealing
 * works, fails, or uses another key than before.
 */
import { createCipheriv, createDecipheriv, createHash, randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { desk, surroundings } from "./desk";
import { strict, unsupported } from "./strict";

/** Stands for the person's keychain, so it lies in the data folder: it hides nothing from who reads that. */
function key(): Buffer {
  const file = join(desk.data, "browser", "keychain");
  if (!existsSync(file)) {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, randomBytes(32), { mode: 0o600 });
  }
  const kept = readFileSync(file);
  // The hash is another key of the 32 bytes AES-256 needs, so what was sealed under the kept one
  // no longer opens, while the file stays as it was.
  return desk.sealing === "changed" ? createHash("sha256").update(kept).digest() : kept;
}

const isEncryptionAvailable = () => desk.sealing !== "none";

function encryptString(text: string): Buffer {
  if (!isEncryptionAvailable()) {
    throw new Error("Error while encrypting the text provided to safeStorage.encryptString.");
  }
  const start = randomBytes(12);
  const cipher = createCipheriv("aes-256-gcm", key(), start);
  const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
  // 12 bytes of nonce, 16 of tag, then the ciphertext, as long as the text in UTF-8: "hi" gives 30
  // bytes. `decryptString` cuts at the same places.
  return Buffer.concat([start, cipher.getAuthTag(), sealed]);
}

function decryptString(sealed: Buffer): string {
  try {
    if (!isEncryptionAvailable()) throw new Error("There is no store.");
    const cipher = createDecipheriv("aes-256-gcm", key(), sealed.subarray(0, 12));
    cipher.setAuthTag(sealed.subarray(12, 28));
    // `final` throws when the tag does not match, so a wrong key or altered bytes give the same
    // error as input that is too short.
    return Buffer.concat([cipher.update(sealed.subarray(28)), cipher.final()]).toString("utf8");
  } catch {
    throw new Error("Error while decrypting the ciphertext provided to safeStorage.decryptString.");
  }
}

export const safeStorage = strict("safeStorage", {
  isEncryptionAvailable,
  encryptString,
  decryptString,
  getSelectedStorageBackend: () => {
    if (surroundings.platform !== "linux") {
      unsupported(`getSelectedStorageBackend on ${surroundings.platform}`);
    }
    return desk.sealing === "store" || desk.sealing === "changed"
      ? "gnome_libsecret"
      : "basic_text";
  },
});
