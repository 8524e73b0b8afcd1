import { join } from "node:path";
import { app } from "electron";
import { image } from "./app-image";
import { surroundings } from "./surroundings";

/** Whether this build keeps itself up to date, opens at login and takes quarn:// links. */
export function installed(): boolean {
  if (surroundings.packaged !== undefined) return surroundings.packaged;
  return surroundings.platform === "darwin" ? app.isInApplicationsFolder() : app.isPackaged;
}

/**
 * Whether replacing this build takes the person's password, as with a package of the system. An image
 * replaces itself.
 */
export const updateAsksPassword = () =>
  installed() && surroundings.platform === "linux" && !image();

/** A file or folder of this person's data. */
export const userFile = (...names: string[]) => join(app.getPath("userData"), ...names);

/** A file or folder that ships beside the program. */
export const resource = (...names: string[]) =>
  app.isPackaged
    ? join(process.resourcesPath, ...names)
    : join(app.getAppPath(), "resources", ...names);

/** A file of the built program itself. */
export const built = (...names: string[]) => join(app.getAppPath(), "build", ...names);
