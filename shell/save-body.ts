import { createHash } from "node:crypto";
import { mkdir, open, rename, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { inWords } from "./forwarding/network-errors";

/** Writes a file that the server sends, however large; it is in its place only once it is whole. */
export async function saveBody(answer: Response, sha256: string, path: string): Promise<void> {
  const unfinished = `${path}.part`;
  const hash = createHash("sha256");
  try {
    await mkdir(dirname(path), { recursive: true });
    const file = await open(unfinished, "w");
    try {
      for await (const chunk of answer.body ?? []) {
        hash.update(chunk);
        await file.writeFile(chunk);
      }
    } finally {
      await file.close();
    }
    if (hash.digest("hex") !== sha256) throw new Error("the file did not arrive whole");
    await rename(unfinished, path);
  } catch (failure) {
    await rm(unfinished, { force: true }).catch(() => {});
    throw inWords(failure);
  }
}
