import { basename } from "node:path";

/** What the system says of files, by its codes. */
const TROUBLES: Record<string, (name: string) => string> = {
  ENOENT: (name) => `${name} is not there any more`,
  ENOTDIR: (name) => `${name} is not there any more`,
  EACCES: (name) => `This computer does not let quarn open ${name}`,
  EPERM: (name) => `This computer does not let quarn open ${name}`,
  EROFS: (name) => `Nothing can be written where ${name} is`,
  EBUSY: (name) => `${name} is in use by another program`,
  EIO: (name) => `${name} could not be read from its drive`,
  ENOSPC: () => "There is no room left on this computer's drive",
};

/** What happened to a file, in words; nothing for any other failure. */
export function fileTrouble(failure: unknown): string | undefined {
  const { code, syscall, path } = Object(failure) as Partial<NodeJS.ErrnoException>;
  // Only the system's own failures name the call that failed; a program that is not there is none.
  if (!code || !syscall || syscall.startsWith("spawn")) return undefined;
  return TROUBLES[code]?.(path ? basename(path) : "The file");
}
