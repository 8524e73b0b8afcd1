import { execFile } from "node:child_process";
import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { app } from "electron";
import { MIME_TYPES } from "../bridge/file-names";
import { image, startedBy } from "./app-image";
import { replaceFile } from "./files";
import { installed } from "./installation";
import { lasting } from "./lasting-file";
import { AT_LOGIN } from "./launch";
import { surroundings } from "./surroundings";
import { ON_X11 } from "./x11";

/** Has the system start an installed build at login and bring it quarn:// links. */
export async function register() {
  if (!installed()) return;
  if (surroundings.platform === "linux") {
    // What a package brings along, an image has to write itself: links go only to what has an entry.
    if (image()) await addToMenu();
    await addAutostart();
  } else {
    addLoginItem();
  }
  if (!app.setAsDefaultProtocolClient("quarn")) {
    throw new Error("The system does not bring quarn:// links to this application.");
  }
}

function addLoginItem() {
  const args = [AT_LOGIN];
  // Adding it once more would switch on again what the person switched off in Windows' settings.
  if (app.getLoginItemSettings({ args }).openAtLogin) return;
  app.setLoginItemSettings({ openAtLogin: true, args });
}

const execLine = (argument: string) => `Exec=${quoted(startedBy())} ${ON_X11} ${argument}`;

async function addAutostart() {
  const file = join(app.getPath("appData"), "autostart", "quarn.desktop");
  const exec = execLine(AT_LOGIN);
  const there = await readFile(file, "utf8").catch(() => "");
  if (there.split("\n").includes(exec)) return;
  // The person may have switched the entry off in it, and an image has another name in each version.
  const renewed = there.replace(/^Exec=.*$/m, () => exec);
  const fresh = `[Desktop Entry]\nType=Application\nName=quarn\n${exec}\n`;
  await replaceFile(file, renewed === there ? fresh : renewed);
}

async function addToMenu() {
  const data = process.env.XDG_DATA_HOME || join(homedir(), ".local", "share");
  const file = join(data, "applications", "quarn.desktop");
  const entry = `[Desktop Entry]
Type=Application
Name=quarn
${execLine("%U")}
TryExec=${escaped(startedBy())}
Icon=${escaped(await lasting("icon.png"))}
StartupWMClass=quarn
Categories=Graphics;3DGraphics;
MimeType=x-scheme-handler/quarn;${Object.values(MIME_TYPES).join(";")};
`;
  if ((await readFile(file, "utf8").catch(() => "")) === entry) return;
  await replaceFile(file, entry);
  // Where this is missing, the system looks for itself.
  await new Promise((done) => execFile("update-desktop-database", [dirname(file)], done));
}

const escaped = (text: string) => text.replaceAll("\\", "\\\\");

/** A program's path as a desktop entry writes it: quoted, then escaped like any of its texts. */
export const quoted = (path: string) =>
  escaped(`"${path.replace(/["`$\\]/g, "\\$&")}"`).replaceAll("%", "%%");
