import { sep } from "node:path";

/** The image that this build was started from, if any. What another image starts inherits the names. */
export function image(): string | undefined {
  const { APPDIR, APPIMAGE } = process.env;
  return APPDIR && process.execPath.startsWith(APPDIR + sep) ? APPIMAGE : undefined;
}

/** What starts this build again: an image is mounted at another place in every run. */
export const startedBy = () => image() ?? process.execPath;
