import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { app } from "electron";
import { replaceFile } from "./files";
import { installed } from "./installation";
import { AT_LOGIN } from "./launch";
import { surroundings } from "./surroundings";

/** Has the system start an installed build at login and bring it quarn:// links. */
export async function register() {
  if (!installed()) return;
  app.setAsDefaultProtocolClient("quarn");
  if (surroundings.platform === "linux") await addAutostart();
  else addLoginItem();
}

function addLoginItem() {
  const args = [AT_LOGIN];
  // Adding it once more would switch on again what the person switched off in Windows' settings.
  if (app.getLoginItemSettings({ args }).openAtLogin) return;
  app.setLoginItemSettings({ openAtLogin: true, args });
}

async function addAutostart() {
  const file = join(app.getPath("appData"), "autostart", "quarn.desktop");
  // An image is mounted at another place in every run.
  const exec = `Exec=${quoted(process.env.APPIMAGE || process.execPath)} ${AT_LOGIN}`;
  const there = await readFile(file, "utf8").catch(() => "");
  // The person may have switched the entry off in it.
  if (there.split("\n").includes(exec)) return;
  await replaceFile(file, `[Desktop Entry]\nType=Application\nName=quarn\n${exec}\n`);
}

/** A program's path as a desktop entry writes it: quoted, then escaped like any of its texts. */
export const quoted = (path: string) =>
  `"${path.replace(/["`$\\]/g, "\\$&")}"`.replaceAll("\\", "\\\\").replaceAll("%", "%%");
