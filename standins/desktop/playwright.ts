import { createRequire } from "node:module";

/**
 * Drives Chromium. It takes long to load, and in Electron the application's own code runs well before
 * the framework is ready: so it is loaded at its first use.
 */
export const playwright = (): typeof import("playwright-core") =>
  createRequire(__filename)("playwright-core");
