import { accessSync, constants, mkdirSync } from "node:fs";
import { app, dialog } from "electron";
import { messageOf } from "./forwarding/network-errors";
import { userFile } from "./installation";
import { logLine } from "./logs";
import { isLeaving } from "./page-windows";

const LOG = "application.log";

/** Writes down what nobody has caught. Electron itself would show it to the person, or nobody. */
export function followFaults() {
  process.on("uncaughtException", note);
  process.on("unhandledRejection", note);
}

function note(error: unknown) {
  console.error(error);
  logLine(LOG, error instanceof Error && error.stack ? error.stack : String(error));
}

async function tell(why: string) {
  await app.whenReady();
  dialog.showErrorBox("quarn cannot start", why);
  app.quit();
}

/** Tells the person why no window comes, and ends. */
export function giveUp(error: unknown) {
  note(error);
  if (isLeaving()) return;
  void tell(`${messageOf(error)}\n\n${userFile("logs", LOG)} says more.`);
}

/** Ends a start that was told that another runs. It is told so too where nothing can be kept. */
export function leaveToOther() {
  try {
    mkdirSync(userFile(), { recursive: true });
    accessSync(userFile(), constants.W_OK);
    app.quit();
  } catch {
    void tell(`It cannot keep its data in ${userFile()}.`);
  }
}
