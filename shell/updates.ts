import { app } from "electron";
import type { AppUpdater } from "electron-updater";
import type { UpdateState } from "../bridge/records";
import { track } from "./analytics";
import { messageOf } from "./forwarding/network-errors";
import { installed, updateAsksPassword } from "./installation";
import { clock } from "./surroundings";
import { systemUpdater } from "./system-updater";

/** What an update must know before it restarts the application, and has done around that; in ms. */
export interface UpdateRestart {
  /** 0 while the main window is visible. */
  windowClosedFor(): number;
  /** Since anybody last used the computer. */
  away(): number;
  /** Whether a print is being sent to its printer, or a page's work cannot be saved. */
  busy(): Promise<boolean>;
  /**
   * Notes what the next start must know, and ends what the installation would cut off; false when the
   * person stays for work that is not saved.
   */
  restarting(): Promise<boolean>;
  /** The restart does not come after all. */
  staying(): Promise<void>;
}

const FIRST_CHECK = 30_000;
const CHECK_EVERY = 60 * 60_000;
const TRY_EVERY = 60_000;
const QUIET_FOR = 10 * 60_000;
/** Whoever used the computer this lately sees a window that asks for a password. */
const THERE_FOR = 60_000;

/** What the pages are told of the next version, beside today's. */
let told: Pick<UpdateState, "ready" | "checking" | "checkedAt" | "error" | "failed"> = {
  ready: "",
  checking: false,
  checkedAt: 0,
  error: "",
  failed: "check",
};

const now = {
  /** The person wants the newest version as soon as it is there. */
  asked: false,
  /** How far an installation is: the application gets ready to end, or the updater has it. */
  installation: "none" as "none" | "ahead" | "begun",
  /** An installation that failed is not tried again in this run, unless somebody asks for it. */
  tried: false,
};

/** Those who are told of an update on its way, or have a say in it. */
const others = {
  restart: undefined as UpdateRestart | undefined,
  changed: (_state: UpdateState) => {},
  mayInstall: () => true,
  leaving: async () => {},
  downloaded: () => {},
};

/** Has every installation wait until `gate` is true. */
export function setFleetGate(gate: () => boolean) {
  others.mayInstall = gate;
}

/** Has every installation wait for `step`, whether that succeeds or not. */
export function beforeInstall(step: () => Promise<void>) {
  others.leaving = step;
}

/** Calls `step` whenever a download has ended. */
export function onReady(step: () => void) {
  others.downloaded = step;
}

export const updateState = (): UpdateState => ({
  version: app.getVersion(),
  updatesItself: installed(),
  asksPassword: updateAsksPassword(),
  ...told,
});

function change(next: Partial<typeof told>) {
  told = { ...told, ...next };
  others.changed(updateState());
}

export function startUpdates(restart: UpdateRestart, onChange: (state: UpdateState) => void) {
  others.restart = restart;
  others.changed = onChange;
  clock.setTimeout(checkForUpdates, FIRST_CHECK);
  clock.setInterval(checkForUpdates, CHECK_EVERY);
  clock.setInterval(tryInstalling, TRY_EVERY);
}

let known: AppUpdater | undefined;

function updater(): AppUpdater {
  if (known) return known;
  known = systemUpdater();
  known.autoDownload = true;
  known.autoInstallOnAppQuit = false;
  known.on("checking-for-update", () => change({ checking: true, error: "" }));
  known.on("update-not-available", () => {
    now.asked = false;
    change({ checking: false, checkedAt: clock.now() });
  });
  known.on("update-downloaded", ({ version }) => {
    if (told.ready !== version) {
      track("update_downloaded", { from: app.getVersion(), to: version });
    }
    change({ checking: false, checkedAt: clock.now(), ready: version });
    others.downloaded();
    if (now.asked) void installAsked();
  });
  known.on("error", failed);
  return known;
}

function failed(error: unknown) {
  // Another day's update must not interrupt whoever asked for this one.
  now.asked = false;
  const isInstalling = now.installation === "begun";
  if (isInstalling) {
    now.installation = "none";
    others.restart?.staying().catch(() => {});
  }
  const failed = isInstalling ? "installation" : "check";
  change({ checking: false, error: messageOf(error), failed });
}

export async function checkForUpdates(): Promise<void> {
  if (!installed()) return;
  try {
    const found = await updater().checkForUpdates();
    await found?.downloadPromise;
  } catch (error) {
    failed(error);
  }
}

const canInstall = () => told.ready !== "" && !now.tried && others.mayInstall() && canAskPassword();

/** Until the password is given the whole application stands still, so somebody has to be there. */
const canAskPassword = () => !updateAsksPassword() || (others.restart?.away() ?? 0) < THERE_FOR;

async function tryInstalling() {
  const { restart } = others;
  const disturbsNobody =
    !updateAsksPassword() &&
    restart &&
    Math.max(restart.windowClosedFor(), restart.away()) >= QUIET_FOR;
  if (now.asked || disturbsNobody) await installAsked();
}

/** Installs for somebody who asked: at once, but never while a print is being sent. */
export async function installAsked(): Promise<void> {
  const { restart } = others;
  if (restart && canInstall() && !(await restart.busy())) await installUpdate();
}

/** Ends the application, installs what was downloaded, and starts again. */
export async function installUpdate(): Promise<void> {
  if (!canInstall()) return;
  now.tried = true;
  now.installation = "ahead";
  await others.leaving().catch(() => {});
  if (!(await others.restart?.restarting())) {
    now.installation = "none";
    now.asked = false;
    change({ error: "quarn was kept open", failed: "installation" });
    return;
  }
  now.installation = "begun";
  try {
    updater().quitAndInstall(true, true);
  } catch (error) {
    failed(error);
  }
}

/** Whoever asks for an update may have mended what the last installation failed on. */
export function allowAnotherTry() {
  now.tried = now.installation !== "none";
}

/** Gets the newest version and restarts into it; one that is there already, now. */
export async function updateNow(): Promise<void> {
  if (!installed()) return;
  allowAnotherTry();
  now.asked = true;
  void checkForUpdates();
  await installAsked();
}
