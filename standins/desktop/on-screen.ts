import type { Rectangle } from "electron";
import type { CDPSession, Page } from "playwright-core";
import { desk } from "./desk";

interface Opened {
  page: Page;
  cdp: CDPSession;
}

/** Gives a page its window's bounds; without a screen it only has a size. */
export async function place({ page, cdp }: Opened, bounds: Rectangle): Promise<void> {
  const { x: left, y: top, width, height } = bounds;
  if (desk.headless) {
    await page.setViewportSize({ width, height });
    return;
  }
  const { windowId } = await cdp.send("Browser.getWindowForTarget");
  await cdp.send("Browser.setWindowBounds", { windowId, bounds: { left, top, width, height } });
}

/** Chromium cannot hide a window, so one that is hidden is as small as it gets. */
export async function appear({ page, cdp }: Opened, visible: boolean): Promise<void> {
  if (desk.headless) return;
  const { windowId } = await cdp.send("Browser.getWindowForTarget");
  const windowState = visible ? "normal" : "minimized";
  await cdp.send("Browser.setWindowBounds", { windowId, bounds: { windowState } });
  if (visible) await page.bringToFront();
}
