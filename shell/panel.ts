import { type Display, type Rectangle, screen } from "electron";
import { track } from "./analytics";
import { makePage, pageWindow, plainBackground, tell } from "./page-windows";
import { clock, surroundings } from "./surroundings";

const PANEL = { width: 360, shortest: 160, tallest: 560 };
/** Between the icon and the panel. */
const GAP = 4;
/** Between the panel and the sides of the work area. */
const MARGIN = 8;
/** The click that took the focus from the panel, and so hid it, must not open it again. */
const LOCK_MS = 300;

/** The edge that stays where it is when the panel grows. */
type Anchor = "top" | "bottom";

let anchor: Anchor = "top";
let closedAt = Number.NEGATIVE_INFINITY;
let load: (() => Promise<void>) | undefined;

const between = (low: number, value: number, high: number) => Math.min(Math.max(value, low), high);

/** Where the panel goes: under the icon in the upper half of the screen, else over it. */
export function panelPlace(icon: Rectangle, area: Rectangle, height: number) {
  const middle = icon.x + icon.width / 2;
  const right = area.x + area.width - PANEL.width - MARGIN;
  const x = between(area.x + MARGIN, Math.round(middle - PANEL.width / 2), right);
  const anchor: Anchor = icon.y < area.y + area.height / 2 ? "top" : "bottom";
  const y = anchor === "top" ? icon.y + icon.height + GAP : icon.y - height - GAP;
  return { x, y: Math.round(Math.max(y, area.y)), anchor };
}

/** Where the tray is as a rule: at the right end of the bar at the top, or else of the one at the bottom. */
export function trayCorner({ bounds, workArea }: Pick<Display, "bounds" | "workArea">): Rectangle {
  const { x, y, width, height } = workArea;
  return { x: x + width, y: y > bounds.y ? y : y + height, width: 0, height: 0 };
}

/** The panel's bounds with the height its page wants. */
export function fitted(bounds: Rectangle, anchor: Anchor, wanted: number): Rectangle {
  const height = Math.round(between(PANEL.shortest, wanted, PANEL.tallest));
  const y = anchor === "top" ? bounds.y : bounds.y + bounds.height - height;
  return { ...bounds, y, height };
}

export function makePanel() {
  const mac = surroundings.platform === "darwin";
  const made = makePage("panel", {
    width: PANEL.width,
    height: 320,
    frame: false,
    resizable: false,
    movable: false,
    minimizable: false,
    maximizable: false,
    fullscreenable: false,
    skipTaskbar: true,
    alwaysOnTop: true,
    ...(mac
      ? {
          // Only such a window may stand over another application's full screen.
          type: "panel",
          vibrancy: "menu",
          visualEffectState: "active",
          backgroundColor: "#00000000",
        }
      : { backgroundColor: plainBackground() }),
  });
  load = made.load;
  made.window.setVisibleOnAllWorkspaces(true, {
    visibleOnFullScreen: true,
    // Else macOS would take the application out of the dock, and its menu with it.
    skipTransformProcessType: true,
  });
  made.window.on("blur", () => {
    closedAt = clock.elapsed();
    made.window.hide();
  });
}

/** The panel's page is the window's document: loading beside it, it would hold up what people wait for. */
export const LOAD_PANEL_AFTER_MS = 500;

/** Loads the panel's page, once; showing the panel does so too. */
export function loadPanel() {
  void load?.();
  load = undefined;
}

export const hidePanel = () => pageWindow("panel")?.hide();

/** Shows the panel at the tray icon, or hides it. `icon` is empty where the system does not tell. */
export function togglePanel(icon: Rectangle) {
  const panel = pageWindow("panel");
  if (!panel) return;
  if (panel.isVisible()) return panel.hide();
  if (clock.elapsed() - closedAt < LOCK_MS) return;

  const isKnown = icon.width > 0;
  const display = isKnown ? screen.getDisplayNearestPoint(icon) : screen.getPrimaryDisplay();
  const place = isKnown ? icon : trayCorner(display);
  const { x, y, anchor: side } = panelPlace(place, display.workArea, panel.getBounds().height);
  anchor = side;
  loadPanel();
  panel.setPosition(x, y);
  panel.show();
  panel.focus();
  tell("panel", "shown");
  track("panel_opened");
}

export function fitPanel(wanted: number) {
  const panel = pageWindow("panel");
  if (!panel || !Number.isFinite(wanted)) return;
  const bounds = panel.getBounds();
  const next = fitted(bounds, anchor, wanted);
  if (next.height !== bounds.height) panel.setBounds(next);
}
