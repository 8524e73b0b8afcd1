/*
 * Answers the open, save and message dialogs with what askPath and askQuestion return. Each method
 * picks its options out of the arguments, runs checkOptions over them, tells asked of the call and
 * then waits for the answer, which it turns into the result shape Electron's callers expect. An
 * open or save answer that names no path counts as a cancelled dialog, not as an error.
 */
import type { MessageBoxOptions, OpenDialogOptions, SaveDialogOptions } from "electron";
import { asked } from "./desk";
import { askPath, askQuestion } from "./person";
import { checkOptions, strict } from "./strict";

const COMMON = ["title", "defaultPath", "buttonLabel", "filters", "properties", "message"];

const QUESTION = [
  "type",
  "title",
  "message",
  "detail",
  "buttons",
  "defaultId",
  "cancelId",
  "noLink",
  "signal",
];

/** The window a dialog belongs to may come first. */
const optionsOf = <T>(given: unknown[]): T => (given.length > 1 ? given[1] : given[0]) as T;

export const dialog = strict("dialog", {
  async showOpenDialog(...given: unknown[]) {
    const options = optionsOf<OpenDialogOptions | undefined>(given) ?? {};
    checkOptions("showOpenDialog", options, COMMON);
    asked("showOpenDialog", options);
    const answer = await askPath("open", options);
    // One path, a list and no answer all become a list here: "/a" gives ["/a"], while undefined
    // gives [] and so a cancelled dialog.
    const filePaths = (Array.isArray(answer) ? answer : [answer]).filter(Boolean).map(String);
    if (filePaths.length > 1 && !options.properties?.includes("multiSelections")) {
      throw new Error("Only one file can be chosen in this dialog.");
    }
    return { canceled: filePaths.length === 0, filePaths };
  },
  async showSaveDialog(...given: unknown[]) {
    const options = optionsOf<SaveDialogOptions | undefined>(given) ?? {};
    checkOptions("showSaveDialog", options, [...COMMON, "nameFieldLabel", "showsTagField"]);
    asked("showSaveDialog", options);
    const answer = await askPath("save", options);
    const filePath = String(answer ?? "");
    return { canceled: !filePath, filePath };
  },
  async showMessageBox(...given: unknown[]) {
    const options = optionsOf<MessageBoxOptions>(given);
    checkOptions("showMessageBox", options, QUESTION);
    asked("showMessageBox", options);
    const { buttons = ["OK"], cancelId = 0 } = options;
    const chosen = buttons.indexOf(String(await askQuestion(options)));
    // With buttons ["Save", "Cancel"] and cancelId 1, "Save" gives 0; an answer that matches no
    // button gives -1 and so 1.
    return { response: chosen < 0 ? cancelId : chosen, checkboxChecked: false };
  },
});
