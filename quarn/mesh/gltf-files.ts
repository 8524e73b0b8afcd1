import { Unreadable } from "./unreadable";

const OWN = /^data:/i;
const ADDRESS = /^([a-z][a-z\d+.-]*:|\/\/)/i;

/** Lets a glTF file be read from nothing but itself. */
export function ownOnly(uri: string): string {
  if (OWN.test(uri)) return uri;
  throw new Unreadable(
    ADDRESS.test(uri)
      ? "its shape lies at an address, and quarn opens nothing but the file"
      : `its shape is in ${nameOf(uri)}, which did not come with it. Put both into a zip and open that`,
  );
}

/** A glTF file with the files that it names beside it taken in; itself when that cannot be done. */
export function withFiles(
  bytes: Uint8Array,
  beside: (path: string) => Uint8Array | undefined,
): Uint8Array {
  try {
    const file = JSON.parse(new TextDecoder().decode(bytes));
    for (const buffer of file.buffers) {
      const found = OWN.test(buffer.uri) ? undefined : beside(nameOf(buffer.uri));
      if (!found) continue;
      const text = Buffer.from(found.buffer, found.byteOffset, found.length).toString("base64");
      buffer.uri = `data:application/octet-stream;base64,${text}`;
    }
    return new TextEncoder().encode(JSON.stringify(file));
  } catch {
    return bytes;
  }
}

function nameOf(uri: string): string {
  try {
    return decodeURIComponent(uri);
  } catch {
    return uri;
  }
}
