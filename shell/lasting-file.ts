import { cp, mkdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { app } from "electron";
import { image } from "./app-image";
import { replaceFolder } from "./files";
import { resource, userFile } from "./installation";

/** What others use of this build also when it does not run. */
const USED = ["bin", "icon.png"];

const folder = () => userFile("lasting");

let copied: Promise<void> | undefined;

/** A file that ships beside the program, at a place where it stays: an image is gone when it ends. */
export async function lasting(...names: string[]): Promise<string> {
  const own = image();
  if (!own) return resource(...names);
  copied ??= copy(own);
  try {
    await copied;
  } catch (error) {
    copied = undefined;
    throw error;
  }
  return join(folder(), ...names);
}

/** Copies them once for each version, with a link to the image that they run on. */
async function copy(own: string) {
  const version = `${app.getVersion()} ${own}`;
  if ((await readFile(join(folder(), "version"), "utf8").catch(() => "")) === version) return;
  const fresh = `${folder()}.new`;
  await rm(fresh, { recursive: true, force: true });
  await mkdir(fresh, { recursive: true });
  for (const name of USED) await cp(resource(name), join(fresh, name), { recursive: true });
  await symlink(own, join(fresh, "image"));
  await writeFile(join(fresh, "version"), version);
  await replaceFolder(folder(), fresh);
}
