import { type BrowserWindow, Menu, type MenuItemConstructorOptions } from "electron";

/** Has text fields offer to cut, copy and paste by the mouse, as everywhere on the system. */
export function offerEditing(window: BrowserWindow) {
  window.webContents.on("context-menu", (_event, { isEditable, editFlags }) => {
    if (!isEditable) return;
    const items: MenuItemConstructorOptions[] = [
      { role: "cut", enabled: editFlags.canCut },
      { role: "copy", enabled: editFlags.canCopy },
      { role: "paste", enabled: editFlags.canPaste },
    ];
    Menu.buildFromTemplate(items).popup({ window });
  });
}
