import { type BrowserWindow, dialog } from "electron";
import { showWindow } from "./main-window";
import { pageWindow } from "./page-windows";
import { clock } from "./surroundings";
import { LOOK_EVERY_MS, saved, unsavedWork } from "./unsaved-work";

/** What the person is asked when work would be lost; the second answer gives it up. */
const QUESTIONS = {
  quit: { as: "the application stays open", buttons: ["Keep open", "Quit and lose them"] },
  reload: { as: "the page stays as it is", buttons: ["Keep the page", "Reload and lose them"] },
  change: {
    as: "this computer stays with its quarn",
    buttons: ["Stay with it", "Change and lose them"],
  },
};
const WORK = {
  edits: {
    message: "Your last changes to a bed are not saved yet",
    why: "quarn does not answer. It gets them as soon as it does",
  },
  requests: {
    message: "What you asked for last has not reached quarn yet",
    why: "It does not answer. It gets it as soon as it does",
  },
  parts: { message: "Parts are still being brought in", why: "They come in" },
  words: { message: "The last words that you typed are not saved yet", why: "They are kept" },
};
type Leaving = keyof typeof QUESTIONS;

/** What is being decided. One of another kind takes its place, and the answer to it is to stay. */
let asked: { leaving: Leaving; answer: Promise<boolean>; box: AbortController } | undefined;
let givenUp = false;

/** Tells whether to quit, once all work is saved or the person has decided; nothing when none is left. */
export function mayQuit(): Promise<boolean> | undefined {
  if (givenUp || !unsavedWork()) return undefined;
  return ask("quit", unsavedWork).then((quits) => {
    givenUp = quits && Boolean(unsavedWork());
    return quits;
  });
}

/** Has a window's page start anew, once its work is saved or the person gives it up. */
export async function reload(window: BrowserWindow): Promise<void> {
  const lost = () => unsavedWork((holder) => holder === window);
  if (lost() && !(await ask("reload", lost))) return;
  if (!window.isDestroyed()) window.reload();
}

/** Fails when the person stays with a quarn that still has work to save: another would not take it. */
export async function leaveQuarn(): Promise<void> {
  // What is being typed is for the change itself, as another quarn's code, and may need a second try.
  const lost = () => unsavedWork((_holder, work) => work !== "words");
  if (lost() && !(await ask("change", lost))) {
    throw new Error("This computer stays with its quarn.");
  }
}

/** Whoever asks again while the person decides is shown the question, and gets the same answer. */
function ask(leaving: Leaving, lost: typeof unsavedWork): Promise<boolean> {
  if (asked?.leaving === leaving) {
    void showWindow();
    return asked.answer;
  }
  asked?.box.abort();
  const box = new AbortController();
  const answer = decide(leaving, lost, box).finally(() => {
    if (asked?.box === box) asked = undefined;
  });
  asked = { leaving, answer, box };
  return answer;
}

async function decide(leaving: Leaving, lost: typeof unsavedWork, box: AbortController) {
  if (await saved(lost)) return !box.signal.aborted;
  // It stands on the window, also for somebody who quits from the tray.
  await showWindow();
  const window = pageWindow("window");
  if (!window) return true;
  const { as, buttons } = QUESTIONS[leaving];
  const { message, why } = WORK[lost() ?? "edits"];
  let savedMeanwhile = false;
  const watch = clock.setInterval(() => {
    if (lost()) return;
    savedMeanwhile = true;
    box.abort();
  }, LOOK_EVERY_MS);
  const { response } = await dialog.showMessageBox(window, {
    type: "warning",
    title: "quarn",
    message,
    detail: `${why}, if ${as} until then.`,
    buttons,
    defaultId: 0,
    cancelId: 0,
    noLink: true,
    signal: box.signal,
  });
  clock.clear(watch);
  return savedMeanwhile || response === 1;
}
