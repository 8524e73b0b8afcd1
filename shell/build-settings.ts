/** What the application is called among all others. */
export const APP_ID = "app.quarn.desktop";

/** What `npm run package` is told of the services that a build uses. */
export interface BuildSettings {
  /** Where new versions of the application and of the browser extension lie. */
  updates: string;
  /** The account service, and the sign-in page that it shows. */
  account: string;
  /** What takes the events of analytics. Without it none leave. */
  analytics: string;
  /** Its key for this application. */
  analyticsKey: string;
}

export const USUAL: BuildSettings = {
  updates: "https://updates.mirelo.example",
  account: "https://account.mirelo.example",
  analytics: "",
  analyticsKey: "",
};
