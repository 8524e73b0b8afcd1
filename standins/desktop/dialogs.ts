/*
 * Overwrites the dialog methods and the menu popup of the imported electron module, so that their
 * results come from nextAnswer. Each replacement first tells asked what was to be shown; all but
 * showErrorBox then wait for an answer of their own kind. answerDialogs has to run before the
 * application opens a dialog or menu, since it changes later calls only.
 */
import {
  dialog,
  Menu,
  type MessageBoxOptions,
  type OpenDialogOptions,
  type PopupOptions,
  type SaveDialogOptions,
} from "electron";
import { nextAnswer } from "./answers";
import { asked } from "./desk";
import { choose } from "./menus";

/** The window that a dialog belongs to may come first. */
const optionsOf = <T>(given: unknown[]) => (given.at(-1) ?? {}) as T;

/** Has a test answer what the system would show over the windows: no program can press there. */
export function answerDialogs() {
  Object.assign(dialog, {
    async showOpenDialog(...given: unknown[]) {
      asked("showOpenDialog", optionsOf<OpenDialogOptions>(given));
      // No answer gives [[]], which flattens to [] and counts as cancelled; "/a" gives ["/a"].
      const filePaths = [(await nextAnswer("open")) ?? []].flat().map(String);
      return { canceled: filePaths.length === 0, filePaths };
    },
    async showSaveDialog(...given: unknown[]) {
      asked("showSaveDialog", optionsOf<SaveDialogOptions>(given));
      const filePath = String((await nextAnswer("save")) ?? "");
      return { canceled: !filePath, filePath };
    },
    async showMessageBox(...given: unknown[]) {
      const options = optionsOf<MessageBoxOptions>(given);
      asked("showMessageBox", options);
      const answer = await nextAnswer("question", options.signal);
      const chosen = options.buttons?.indexOf(String(answer)) ?? -1;
      return { response: chosen < 0 ? (options.cancelId ?? 0) : chosen, checkboxChecked: false };
    },
    showErrorBox: (...said: string[]) => asked("showErrorBox", ...said),
  });
  // This can't be an arrow function: `this` has to be the menu that pops up.
  Menu.prototype.popup = function (this: Menu, { callback }: PopupOptions = {}) {
    const shown = this.items.filter(({ visible }) => visible);
    asked(
      "menu",
      shown.map(({ label, enabled, type }) => ({ label, enabled, type })),
    );
    // The popup returns at once. When the answer comes, the callback runs before the item is
    // chosen, and an empty answer chooses nothing.
    void nextAnswer("menu").then((answer) => {
      callback?.();
      if (answer) choose(this, String(answer));
    });
  };
}
