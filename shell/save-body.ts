import { createHash } from "node:crypto";
import { open } from "node:fs/promises";
import { putInPlace } from "./files";
import { inWords } from "./forwarding/network-errors";

/** Writes a file that the server sends, however large; it is in its place only once it is whole. */
export function saveBody(answer: Response, sha256: string, path: string): Promise<void> {
  const write = async (unfinished: string) => {
    const hash = createHash("sha256");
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
  };
  return putInPlace(path, write).catch((failure) => {
    throw inWords(failure);
  });
}
