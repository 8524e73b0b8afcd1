import { createHash } from "node:crypto";
import { strToU8, zipSync } from "fflate";

/** The files of the download site that bring a version of the browser extension, by name. */
export function extensionFeed(version: string): Record<string, Uint8Array> {
  const manifest = { manifest_version: 3, name: "quarn", version };
  const files = { "manifest.json": strToU8(JSON.stringify(manifest)) };
  // Made anew for each request, it is to stay the file that the feed names.
  const archive = zipSync(files, { mtime: "2020-01-01" });
  const file = `quarn-extension-${version}.zip`;
  const sha256 = createHash("sha256").update(archive).digest("hex");
  return {
    "extension.json": strToU8(JSON.stringify({ version, file, sha256 })),
    [file]: archive,
  };
}
