import type { Rectangle } from "electron";
import type { CDPSession, Page } from "playwright-core";
import { desk } from "./desk";

interface Opened {
  page: Page;
  cdp: CDPSession;
}

/** How a window stands on the screen. */
interface Place {
  bounds: Rectangle;
  visible: boolean;
}

/** Gives a page its window's bounds; without a screen it only has a size. */
export async function place({ page, cdp }: Opened, { bounds, visible }: Place): Promise<void> {
  const { x: left, y: top, width, height } = bounds;
  if (desk.headless) {
    await page.setViewportSize({ width, height });
    return;
  }
  // Bounds would bring back a window that is small.
  if (!visible) return;
  const { windowId } = await cdp.send("Browser.getWindowForTarget");
  await cdp.send("Browser.setWindowBounds", { windowId, bounds: { left, top, width, height } });
}

/** Chromium cannot hide a window, so one that is hidden is as small as it gets. */
export async function appear(opened: Opened, to: Place): Promise<void> {
  if (desk.headless) return;
  const { windowId } = await opened.cdp.send("Browser.getWindowForTarget");
  const windowState = to.visible ? "normal" : "minimized";
  await opened.cdp.send("Browser.setWindowBounds", { windowId, bounds: { windowState } });
  if (!to.visible) return;
  await place(opened, to);
  await opened.page.bringToFront();
}
