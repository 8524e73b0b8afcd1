import { createHash } from "node:crypto";
import { open, stat } from "node:fs/promises";
import type { Bytes } from "../bridge/records";
import { stepsAt } from "./network-drives";

const MIB = 1024 * 1024;
/** Of small pieces fewer bytes pile up before they are cleared away. */
const SENT_BY = 32 * 1024;

const newPiece = () => Buffer.allocUnsafe(SENT_BY);

/** A file's bytes, each piece in the buffer that `next` gives for it. */
export async function* piecesOf(path: string, next: () => Uint8Array = newPiece) {
  const take = stepsAt(path);
  const file = await take(() => open(path));
  try {
    for (;;) {
      const buffer = next();
      const { bytesRead } = await take(() => file.read(buffer));
      if (bytesRead === 0) return;
      yield buffer.subarray(0, bytesRead);
    }
  } finally {
    await take(() => file.close()).catch(() => {});
  }
}

/** All of a file's bytes, as many as it was found to have. */
export async function bytesOf(path: string, size: number): Promise<Bytes> {
  const bytes = Buffer.alloc(size);
  let at = 0;
  for await (const piece of piecesOf(path, () => bytes.subarray(at, at + MIB))) at += piece.length;
  return bytes.subarray(0, at);
}

/** The SHA-256 of a file's bytes. */
export async function hashOf(path: string): Promise<string> {
  const hash = createHash("sha256");
  // One buffer for all of it: a new one each time would pile up faster than it is cleared away.
  const { size } = await stepsAt(path)(() => stat(path));
  const buffer = Buffer.alloc(Math.max(1, Math.min(size, MIB)));
  for await (const piece of piecesOf(path, () => buffer)) hash.update(piece);
  return hash.digest("hex");
}
