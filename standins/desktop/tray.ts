/*
 * Plays the parts of Electron that an application uses for its icon in the tray: images, the one
 * screen and the icon itself. The work area and the platform are read at the time of a call, so a
 * change shows at the next one. A new icon becomes Tray.current, through which a driving program
 * finds it and calls pressed, which turns one act of a person into the events sent to the
 * application's listeners.
 */
import { existsSync, readFileSync } from "node:fs";
import type { Display, Point, Rectangle } from "electron";
import { desk, surroundings } from "./desk";
import type { Menu } from "./menu";
import { Emitter, strict, unsupported } from "./strict";

interface Representation {
  scaleFactor?: number;
  dataURL?: string;
  buffer?: Buffer;
}

class Picture {
  private readonly forms: Representation[] = [];
  isEmpty = (): boolean => this.forms.length === 0;
  /**
   * The first form added wins, whatever its scale; with no form the address has an empty body.
   */
  toDataURL = (): string => this.forms[0]?.dataURL ?? "data:image/png;base64,";
  addRepresentation(form: Representation): void {
    // The default is worked out only when dataURL is left out, so a given dataURL goes before a
    // buffer. With neither, nothing is added.
    const { buffer, dataURL = buffer && `data:image/png;base64,${buffer.toString("base64")}` } =
      form;
    if (dataURL) this.forms.push({ scaleFactor: form.scaleFactor ?? 1, dataURL });
  }
}

const createEmpty = (): Picture => strict("NativeImage", new Picture());

export const nativeImage = strict("nativeImage", {
  createEmpty,
  /** As in Electron, a file that is not there gives an empty image. */
  createFromPath(path: string): Picture {
    const picture = createEmpty();
    if (existsSync(path)) picture.addRepresentation({ buffer: readFileSync(path) });
    return picture;
  },
});

/** There is one display, as large as its work area and a bar beside it. */
const display = (): Display =>
  strict("Display", {
    id: 1,
    scaleFactor: 1,
    bounds: { x: 0, y: 0, width: 1920, height: 1080 },
    workArea: { ...desk.workArea },
  } as Display);

export const screen = strict("screen", {
  getPrimaryDisplay: display,
  getDisplayNearestPoint: (_point: Point) => display(),
  getCursorScreenPoint: (): Point => {
    // The pointer rests 100 short of the work area's right end, on its top row: from x 0 and width
    // 1920 it is at 1820.
    const { x, y, width } = desk.workArea;
    return { x: x + width - 100, y };
  },
});

const EVENTS = ["click", "mouse-down", "mouse-up", "right-click", "double-click"];

export class Tray extends Emitter {
  /** The last icon made, which a driving program clicks. */
  static current: Tray | undefined;
  menu: Menu | null = null;
  private title = "";
  private gone = false;

  constructor(image: Picture | string) {
    super("Tray", EVENTS);
    this.setImage(image);
    Tray.current = this;
  }

  setImage(image: Picture | string): void {
    if (typeof image === "string" && !existsSync(image)) {
      throw new Error(`Failed to load image from path '${image}'`);
    }
  }
  setToolTip(): void {}
  setTitle(title: string): void {
    if (surroundings.platform !== "darwin") unsupported(`a tray title on ${surroundings.platform}`);
    this.title = title;
  }
  getTitle = (): string => this.title;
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
  destroy(): void {
    this.gone = true;
    // An older icon destroyed after a newer one was made must leave the newer one as the current.
    if (Tray.current === this) Tray.current = undefined;
  }
  isDestroyed = (): boolean => this.gone;

  /** The person clicks the icon: a press comes before every click. */
  pressed(event: string): void {
    if (!EVENTS.includes(event)) unsupported(`the tray event "${event}"`);
    if (event === "right-click" && surroundings.platform === "linux") {
      unsupported("a right click on the tray icon on linux, which shows its menu instead");
    }
    const bounds = this.getBounds();
    const at = { x: bounds.x, y: bounds.y };
    // On darwin one click is heard as mouse-down and then click, elsewhere as click alone. Mouse
    // events carry just the point, the others the bounds before it.
    if (event === "click" && surroundings.platform === "darwin") this.emit("mouse-down", {}, at);
    if (event.startsWith("mouse-")) this.emit(event, {}, at);
    else this.emit(event, {}, bounds, at);
  }
}
