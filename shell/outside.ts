/** Where the services outside the application are. */

/** Onshape's own site. */
export const ONSHAPE = "https://cad.onshape.com";

/** What takes the events of analytics, and its key for this application. Without it none leave. */
export const analyticsService = () => ({
  server: process.env.QUARN_ANALYTICS_URL ?? "",
  key: process.env.QUARN_ANALYTICS_KEY ?? "",
});
