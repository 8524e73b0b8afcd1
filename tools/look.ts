/*
 * Opens the built application with simulated data, brings up one page of it and writes a picture
 * of that to a file. The system's packages and the build have to be ready before the application
 * opens, and it is closed again even when a step fails.
 */
import { parseArgs } from "node:util";
import type { Navigation } from "../bridge/navigation";
import { openApplication } from "../tests/application";
import { electron } from "./electron";
import { provideFor } from "./system-packages";
import { build } from "./targets";

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    theme: { type: "string", default: "light" },
    size: { type: "string", default: "1200x780" },
    page: { type: "string", default: "window" },
    platform: { type: "string" },
    seed: { type: "string", default: "demo" },
    /** Milliseconds that the page gets to settle before the picture. */
    wait: { type: "string", default: "1500" },
  },
});
const [route = "/printers", file = "look.png"] = positionals;
/**
 * "900x600" gives 900 and 600. The defaults fill in only a part that is absent, so "900" means 900
 * by 780.
 */
const [width = 1200, height = 780] = values.size.split("x").map(Number);

provideFor(electron(), true);
await build();
const application = await openApplication({
  seed: values.seed as "demo",
  dark: values.theme === "dark",
  platform: values.platform as NodeJS.Platform | undefined,
});
try {
  const page = values.page === "panel" ? application.panel : application.window;
  if (values.page === "panel") {
    // The panel appears through a click on the tray; route and size have no effect here.
    await application.desktop({ do: "tray", event: "click" });
  } else {
    await page.setViewportSize({ width, height });
    await page.evaluate((to) => window.quarn.openWindow(to), route as Navigation);
  }
  await page.waitForTimeout(Number(values.wait));
  await page.screenshot({ path: file });
  console.log(file);
} finally {
  await application.close();
}
process.exit(0);
