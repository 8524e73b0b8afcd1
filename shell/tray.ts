/*
 * Shows quarn in the tray or menu bar, where a plain click hands the icon's bounds to the panel
 * and a menu opens the window or quits, with picture and events chosen by platform.
 */
import { app, Menu, type NativeImage, nativeImage, Tray } from "electron";
import { resource } from "./installation";
import { openWindow } from "./opening";
import { togglePanel } from "./panel";
import { surroundings } from "./surroundings";

/** Kept, since an icon nobody holds vanishes. */
let tray: Tray | undefined;

function trayIcon(): NativeImage {
  // On macOS the title that `makeTray` sets is seen in place of a picture.
  if (surroundings.platform === "darwin") return nativeImage.createEmpty();
  const icon = nativeImage.createFromPath(resource("tray", "quarn-16.png"));
  // At scale factor 2 these 32 pixels fill the room of 16, which keeps the icon sharp on dense
  // screens.
  const dataURL = nativeImage.createFromPath(resource("tray", "quarn-32.png")).toDataURL();
  icon.addRepresentation({ scaleFactor: 2, dataURL });
  return icon;
}

export function makeTray() {
  const icon = new Tray(trayIcon());
  tray = icon;
  icon.setToolTip("quarn");
  const menu = Menu.buildFromTemplate([
    { label: "Open quarn", click: () => openWindow() },
    { type: "separator" },
    { label: "Quit quarn", click: () => app.quit() },
  ]);
  const toggle = () => tray && togglePanel(tray.getBounds());
  if (surroundings.platform === "darwin") {
    icon.setTitle("🧵");
    icon.on("mouse-down", toggle);
  } else {
    icon.on("click", toggle);
  }
  // Linux tells of no right click, and shows the menu itself.
  if (surroundings.platform === "linux") icon.setContextMenu(menu);
  else icon.on("right-click", () => icon.popUpContextMenu(menu));
}
