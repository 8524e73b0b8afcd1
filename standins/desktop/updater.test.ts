/*
 * Expects each version told to be heard once and in order, whether it came before or after the
 * application began to listen.
 */
import { expect, test } from "vitest";
import { updater } from "./updater";

test("an update that is there before the application looks for one is found then", async () => {
  updater.tell("downloaded", "2.0.0");
  const found: string[] = [];
  updater.on("error", () => {});
  updater.on("update-downloaded", ({ version }) => found.push(version));
  await updater.checkForUpdates();
  updater.tell("downloaded", "2.1.0");
  await updater.checkForUpdates();
  expect(found).toEqual(["2.0.0", "2.1.0"]);
});
