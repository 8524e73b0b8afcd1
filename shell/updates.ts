import { app } from "electron";
import type { UpdateState } from "../bridge/records";

/** Tells when an installation disturbs nobody. Times are in milliseconds. */
export interface QuietTests {
  /** 0 while the main window is visible. */
  windowClosedFor(): number;
  /** Since anybody last used the computer. */
  away(): number;
  /** Whether a print is being sent to its printer. */
  busy(): Promise<boolean>;
  /** Notes what the next start must know. */
  restarting(): Promise<void>;
}

export const updateState = (): UpdateState => ({
  version: app.getVersion(),
  ready: "",
  checking: false,
  checkedAt: 0,
  error: "",
});

export function startUpdates(_quiet: QuietTests, _changed: (state: UpdateState) => void) {}

export function checkForUpdates() {}

export async function installUpdate(): Promise<void> {}

/** What a person asks for by "update now". */
export async function updateQuarn(): Promise<void> {}
