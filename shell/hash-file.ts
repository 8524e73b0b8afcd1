import { createHash } from "node:crypto";
import { open } from "node:fs/promises";

const MIB = 1024 * 1024;

/** The SHA-256 of a file's bytes. */
export async function hashOf(path: string): Promise<string> {
  const hash = createHash("sha256");
  const file = await open(path);
  try {
    const { size } = await file.stat();
    // One buffer for all of it: a new one each time would pile up faster than it is cleared away.
    const buffer = Buffer.alloc(Math.max(1, Math.min(size, MIB)));
    for (;;) {
      const { bytesRead } = await file.read(buffer);
      if (bytesRead === 0) return hash.digest("hex");
      hash.update(buffer.subarray(0, bytesRead));
    }
  } finally {
    await file.close();
  }
}
