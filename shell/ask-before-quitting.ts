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

/** What becomes of a question. It is taken back when there is nothing left to ask, or another one to. */
type End = "stay" | "lose" | "saved" | "again" | "other";

/** What is being decided, one at a time. */
let asked: { leaving: Leaving; answer: Promise<boolean> } | undefined;
/** Takes back what stands on the window. */
let box: AbortController | undefined;

/** Tells whether to quit, once all work is saved or the person has decided; nothing when none is left. */
export const mayQuit = (): Promise<boolean> | undefined =>
  unsavedWork() && ask("quit", unsavedWork);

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

/** Whoever asks again while the person decides has the question come to the front, and gets the same answer. */
function ask(leaving: Leaving, lost: typeof unsavedWork): Promise<boolean> {
  if (asked?.leaving === leaving) {
    box?.abort("again" satisfies End);
    return asked.answer;
  }
  box?.abort("other" satisfies End);
  const isAsked = () => asked === mine;
  const mine = { leaving, answer: decide(leaving, lost, isAsked) };
  asked = mine;
  const settle = () => {
    if (isAsked()) asked = undefined;
  };
  mine.answer.then(settle, settle);
  return mine.answer;
}

async function decide(leaving: Leaving, lost: typeof unsavedWork, isAsked: () => boolean) {
  if (await saved(lost)) return isAsked();
  while (isAsked()) {
    const end = await show(leaving, lost);
    if (end !== "again") return end === "lose" || end === "saved";
  }
  return false;
}

/** Puts the question on the window, which may be hidden, as for somebody who quits from the tray. */
async function show(leaving: Leaving, lost: typeof unsavedWork): Promise<End> {
  box = new AbortController();
  const { signal } = box;
  const watch = clock.setInterval(() => lost() || box?.abort("saved" satisfies End), LOOK_EVERY_MS);
  await showWindow();
  const { as, buttons } = QUESTIONS[leaving];
  const { message, why } = WORK[lost() ?? "edits"];
  const { response } = await dialog.showMessageBox(pageWindow("window") as BrowserWindow, {
    type: "warning",
    title: "quarn",
    message,
    detail: `${why}, if ${as} until then.`,
    buttons,
    defaultId: 0,
    cancelId: 0,
    noLink: true,
    signal,
  });
  clock.clear(watch);
  box = undefined;
  if (signal.aborted) return signal.reason;
  return response === 1 ? "lose" : "stay";
}
