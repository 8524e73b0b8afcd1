import { type BrowserWindow, Menu, type MenuItemConstructorOptions } from "electron";

/** Has text offer to be copied by the mouse, and in a field to be cut and pasted, as everywhere on the system. */
export function offerEditing(window: BrowserWindow) {
  window.webContents.on("context-menu", (_event, { isEditable, selectionText, editFlags }) => {
    if (!isEditable && !selectionText.trim()) return;
    const copy: MenuItemConstructorOptions = { role: "copy", enabled: editFlags.canCopy };
    const items: MenuItemConstructorOptions[] = isEditable
      ? [
          { role: "cut", enabled: editFlags.canCut },
          copy,
          { role: "paste", enabled: editFlags.canPaste },
        ]
      : [copy];
    Menu.buildFromTemplate(items).popup({ window });
  });
}
