/** Where the services outside the application are. */

export { ONSHAPE } from "../bridge/onshape";

/** What takes the events of analytics, and its key for this application. Without it none leave. */
export const analyticsService = () => ({
  server: process.env.QUARN_ANALYTICS_URL ?? "",
  key: process.env.QUARN_ANALYTICS_KEY ?? "",
});

/** The account service, and the sign-in page that it shows. */
export const accountServer = () => process.env.QUARN_CLOUD_URL || "https://account.mirelo.example";

/** Where the newest browser extension is told and lies. */
export const extensionFeed = () =>
  (process.env.QUARN_UPDATES_URL || "https://updates.mirelo.example").replace(/\/$/, "");

/** The extension's identifier in the browsers' store. */
export const EXTENSION_ID = "kfmhobajpclneigdpbkfoanlhmcjegid";
