/*
 * Checks with fake timers how reads of one drive queue up and fail, and on Linux, with real links
 * and a made-up mount table, which drive a path leads to.
 */
import { mkdtempSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { networkDrive, oneByOne } from "./network-drives";

const mounts = vi.hoisted(() => ({ text: "" }));
vi.mock("./files", () => ({ textIn: () => mounts.text }));

test("of a drive that does not answer only one read waits, and the others fail until it does", async () => {
  vi.useFakeTimers();
  try {
    const take = oneByOne("/mnt/NAS");
    const read = vi.fn(async () => "a part");
    let answer = (_: string) => {};
    const silent = take(() => new Promise<string>((done) => (answer = done)));
    const [first, second] = [silent, take(read)].map((one) => one.catch(({ message }) => message));
    await vi.advanceTimersByTimeAsync(29_999);
    expect(read).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(1);
    // The second fails without having run: its turn comes once the first has failed, and finds the
    // drive marked silent.
    expect([await first, await second]).toEqual(["NAS does not answer", "NAS does not answer"]);
    await expect(take(read)).rejects.toThrow("NAS does not answer");
    expect(read).not.toHaveBeenCalled();

    // Too late for its own caller, but it clears the mark, so the next read runs.
    answer("late");
    await vi.advanceTimersByTimeAsync(0);
    expect(await take(read)).toBe("a part");
    // A failure is an answer too, and does not mark the drive silent.
    await expect(take(() => Promise.reject(new Error("gone")))).rejects.toThrow("gone");
    expect(await take(read)).toBe("a part");
  } finally {
    vi.useRealTimers();
  }
});

test.runIf(process.platform === "linux")("a drive is known by its place, also behind links", () => {
  const folder = mkdtempSync(join(tmpdir(), "quarn-drives-"));
  const nas = join(folder, "My NAS");
  // Set before the first lookup, whose list is kept for a second. The table writes a space as
  // octal 040, which is character 32.
  mounts.text = [
    "/dev/sda1 / ext4 rw 0 0",
    `//nas/parts ${nas.replace(" ", "\\040")} cifs rw 0 0`,
  ].join("\n");
  symlinkSync("My NAS/parts", join(folder, "parts"));
  symlinkSync("circle", join(folder, "circle"));
  // "My NASA" only begins like the drive, as whole path parts are compared, and the circle is
  // given up after forty links.
  const found = ["My NAS", "My NAS/a.stl", "parts/a.stl", "My NASA", "circle/a.stl", "a.stl"].map(
    (name) => networkDrive(join(folder, name)),
  );
  expect(found).toEqual([nas, nas, nas, undefined, undefined, undefined]);
  rmSync(folder, { recursive: true });
});
