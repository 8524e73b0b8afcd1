import { existsSync } from "node:fs";
import { extname, join } from "node:path";
import { type BrowserWindow, dialog, Menu } from "electron";
import { PART_EXTENSIONS } from "../bridge/file-names";
import type { MenuItem } from "../bridge/records";
import { replaceFile } from "./files";
import { pageWindow } from "./page-windows";
import { usualFolder } from "./usual-folder";

/** Over the main window, as the tray panel goes when it loses the focus. */
function openDialog(asked: Electron.OpenDialogOptions & { message: string }) {
  const window = pageWindow("window");
  // Only a Mac shows the message.
  const options = { ...asked, title: asked.message };
  return window ? dialog.showOpenDialog(window, options) : dialog.showOpenDialog(options);
}

export async function pickFolder(): Promise<string | undefined> {
  const { canceled, filePaths } = await openDialog({
    message:
      "Choose where quarn keeps its files: they go in a folder named “quarn files” inside it",
    buttonLabel: "Keep them here",
    properties: ["openDirectory", "createDirectory"],
  });
  return canceled ? undefined : filePaths[0];
}

export async function pickFiles(kind?: string): Promise<string[]> {
  const projects = kind === "project";
  const { canceled, filePaths } = await openDialog({
    message: projects
      ? "Choose Bambu Studio projects to make beds of"
      : "Choose parts to put on the bed",
    filters: projects
      ? [{ name: "Projects", extensions: ["3mf"] }]
      : [{ name: "Parts", extensions: PART_EXTENSIONS }],
    properties: ["openFile", "multiSelections"],
  });
  return canceled ? [] : filePaths;
}

/** Asks where a file goes, over a window if there is one; gives an empty text when cancelled. */
export async function askWhere(
  window: BrowserWindow | undefined,
  name: string,
  filters: Electron.FileFilter[],
  defaultPath = join(usualFolder("Downloads"), name),
): Promise<string> {
  const options: Electron.SaveDialogOptions = {
    title: `Save ${name}`,
    defaultPath,
    filters,
    // Linux alone would save over a file without a word.
    properties: ["showOverwriteConfirmation"],
  };
  const { canceled, filePath } = await (window
    ? dialog.showSaveDialog(window, options)
    : dialog.showSaveDialog(options));
  if (canceled) return "";
  const whole = withExtension(filePath, filters[0]?.extensions[0]);
  // The person was not asked about a file of that name.
  const isOther = whole !== filePath && existsSync(whole);
  return isOther ? askWhere(window, name, filters, whole) : whole;
}

/** Linux leaves a name as it was typed. Of what begins with a digit, as in "Rack 1.5", only its own is one. */
function withExtension(path: string, extension = ""): string {
  const typed = extname(path).slice(1).toLowerCase();
  const isWhole = !extension || /^[a-z]/.test(typed) || typed === extension.toLowerCase();
  return isWhole ? path : `${path}.${extension}`;
}

/** Saves a table where the person says; gives the path, or an empty text when cancelled. */
export async function saveFile(name: string, content: string): Promise<string> {
  const filters = [{ name: "CSV", extensions: ["csv"] }];
  const filePath = await askWhere(pageWindow("window"), name, filters);
  if (!filePath) return "";
  await replaceFile(filePath, content);
  return filePath;
}

/** How long after a menu has closed its choice may still come. */
const CHOICE_MS = 100;

/** Pops up a menu at the pointer; gives the chosen item's id, or an empty text. */
export function popUpMenu(window: BrowserWindow, items: MenuItem[]): Promise<string> {
  return new Promise((choose) => {
    const template = items.map(({ id, label, enabled = true }) => ({
      label,
      enabled,
      click: () => choose(id),
    }));
    const callback = () => void setTimeout(() => choose(""), CHOICE_MS);
    Menu.buildFromTemplate(template).popup({ window, callback });
  });
}
