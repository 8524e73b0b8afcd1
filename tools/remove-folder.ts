import { rm } from "node:fs/promises";

/** Removes a folder, also when programs that are ending write into it once more. */
export async function removeFolder(folder: string): Promise<void> {
  for (let tries = 1; ; tries++) {
    try {
      return await rm(folder, { recursive: true, force: true });
    } catch (failure) {
      if (tries === 40) throw failure;
      await new Promise((done) => setTimeout(done, 250));
    }
  }
}
