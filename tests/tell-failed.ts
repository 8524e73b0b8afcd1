import { afterEach } from "vitest";
import { running } from "./application";

// What a failed test saw last tells more than what it waited for.
afterEach(async ({ task }) => {
  if (task.result?.state !== "fail") return;
  for (const { window } of running) {
    const seen = await window.locator("body").ariaSnapshot({ timeout: 5000 }).catch(String);
    console.log(`${window.url()}\n${seen}`);
  }
});
