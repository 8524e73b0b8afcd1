import { BrowserWindow, type Menu } from "electron";

/** Chooses an item by the labels that lead to it, as "View/New Bed". */
export function choose(menu: Menu | null | undefined, path: string) {
  const [first, ...rest] = path.split("/");
  const item = menu?.items.find(({ label }) => label.replace("&", "") === first);
  if (!item) throw new Error(`There is no menu item "${path}".`);
  if (rest.length) return choose(item.submenu, rest.join("/"));
  if (!item.enabled) throw new Error(`The menu item "${path}" cannot be chosen now.`);
  const window = BrowserWindow.getFocusedWindow() ?? undefined;
  item.click({}, window, window?.webContents);
}
