import { readFileSync } from "node:fs";
import { join } from "node:path";
import { app } from "electron";
import { type BuildSettings, USUAL } from "./build-settings";

/** Where the services outside the application are: as the environment says, else as the build was told. */

let read: BuildSettings | undefined;

const settings = () => {
  read ??= readSettings();
  return read;
};

/** `npm run package` leaves them in the application's own package.json. */
function readSettings(): BuildSettings {
  const text = readFileSync(join(app.getAppPath(), "package.json"), "utf8");
  return { ...USUAL, ...JSON.parse(text).services };
}

/** What takes the events of analytics, and its key for this application. Without it none leave. */
export const analyticsService = () => ({
  server: process.env.QUARN_ANALYTICS_URL || settings().analytics,
  key: process.env.QUARN_ANALYTICS_KEY || settings().analyticsKey,
});

/** The account service, and the sign-in page that it shows. */
export const accountServer = () => process.env.QUARN_CLOUD_URL || settings().account;

/** Where the newest browser extension is told and lies. */
export const extensionFeed = () =>
  (process.env.QUARN_UPDATES_URL || settings().updates).replace(/\/$/, "");

/** The extension's identifier in the browsers' store. */
export const EXTENSION_ID = "kfmhobajpclneigdpbkfoanlhmcjegid";
