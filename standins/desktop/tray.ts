import { existsSync, readFileSync } from "node:fs";
import type { Display, Point, Rectangle } from "electron";
import { desk, surroundings } from "./desk";
import type { Menu } from "./menu";
import { Emitter, strict, unsupported } from "./strict";

const picture = (png: string) =>
  strict("NativeImage", {
    toDataURL: () => `data:image/png;base64,${png}`,
    addRepresentation() {},
  });

export const nativeImage = strict("nativeImage", {
  createEmpty: () => picture(""),
  /** As in Electron, a file that is not there gives an empty image. */
  createFromPath: (path: string) => picture(existsSync(path) ? readFileSync(path, "base64") : ""),
});

export const screen = strict("screen", {
  getDisplayNearestPoint: () => strict("Display", { workArea: { ...desk.workArea } } as Display),
  getCursorScreenPoint: (): Point => {
    const { x, y, width } = desk.workArea;
    return { x: x + width - 100, y };
  },
});

const EVENTS = ["click", "mouse-down", "right-click"];

export class Tray extends Emitter {
  /** The last icon made, which a driving program clicks. */
  static current: Tray | undefined;
  menu: Menu | null = null;

  constructor(_image: unknown) {
    super("Tray", EVENTS);
    Tray.current = this;
  }

  setToolTip(): void {}
  setTitle(): void {
    if (surroundings.platform !== "darwin") unsupported(`a tray title on ${surroundings.platform}`);
  }
  setContextMenu(menu: Menu | null): void {
    this.menu = menu;
  }
  popUpContextMenu(menu = this.menu): void {
    if (surroundings.platform === "linux") unsupported("popUpContextMenu on linux");
    menu?.popup();
  }
  /** Linux does not tell where the icon is. */
  getBounds = (): Rectangle =>
    desk.trayBounds ??
    (surroundings.platform === "linux"
      ? { x: 0, y: 0, width: 0, height: 0 }
      : { x: 1700, y: surroundings.platform === "darwin" ? 0 : 1040, width: 24, height: 24 });

  /** The person clicks the icon: a press comes before every click. */
  pressed(event: string): void {
    if (!EVENTS.includes(event)) unsupported(`the tray event "${event}"`);
    if (event === "right-click" && surroundings.platform === "linux") {
      unsupported("a right click on the tray icon on linux, which shows its menu instead");
    }
    const bounds = this.getBounds();
    const at = { x: bounds.x, y: bounds.y };
    if (event === "mouse-down" || (event === "click" && surroundings.platform === "darwin"))
      this.emit("mouse-down", {}, at);
    if (event !== "mouse-down") this.emit(event, {}, bounds, at);
  }
}
