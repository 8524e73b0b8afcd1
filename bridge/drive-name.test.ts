/*
 * Sends drive names through a real Headers object and back, because Headers throws on characters
 * beyond Latin-1.
 */
import { expect, test } from "vitest";
import { driveHeader, driveName } from "./drive-name";

test.each(["Backup 2", "50% & mehr", "Übung", "写真 📷", "a%20b"])(
  "the drive %s keeps its name through a header",
  (name) => {
    const headers = new Headers({ "X-Quarn-Away": driveHeader(name) });
    expect(driveName(headers.get("X-Quarn-Away") ?? "")).toBe(name);
  },
);

test("a plain name looks the same in the header, and raw UTF-8 is understood", () => {
  expect(driveHeader("Backup 2")).toBe("Backup 2");
  // Decoding as latin1 makes one character of each UTF-8 byte.
  expect(driveName(Buffer.from("写真").toString("latin1"))).toBe("写真");
  // "% m" is no valid escape, so decoding throws and the text comes back unchanged.
  expect(driveName("50% more")).toBe("50% more");
});
