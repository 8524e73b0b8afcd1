/**
 * A header holds only Latin-1, and each hop reads its upper half differently, so the name of a
 * drive travels in plain ASCII. Names that are plain ASCII already look the same on the way.
 */

/** The drive's name for the header `AWAY`. */
export const driveHeader = (name: string) => name.replace(/[^ -~]+|%/g, encodeURIComponent);

/** The drive's name from that header; raw UTF-8 is understood too. */
export function driveName(header: string): string {
  try {
    const ascii = header.replace(/[\x80-\xff]/g, (byte) => `%${byte.charCodeAt(0).toString(16)}`);
    return decodeURIComponent(ascii);
  } catch {
    return header;
  }
}
