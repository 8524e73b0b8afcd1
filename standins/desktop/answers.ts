/** The person's part in native dialogs and menus, played by the program that drives the application. */
export type Asked = "open" | "save" | "menu" | "question";

type Take = (answer: unknown) => void;

const given: Record<Asked, unknown[]> = { open: [], save: [], menu: [], question: [] };
const waiting: Record<Asked, Take[]> = { open: [], save: [], menu: [], question: [] };

export const isAsked = (dialog: string): dialog is Asked => dialog in given;

/** Answers the dialog that is open, or else the next one. */
export function giveAnswer(dialog: Asked, answer: unknown): void {
  const take = waiting[dialog].shift();
  if (take) take(answer);
  else given[dialog].push(answer);
}

/** Waits for the person, as long as it takes. */
export function nextAnswer(dialog: Asked): Promise<unknown> {
  return given[dialog].length
    ? Promise.resolve(given[dialog].shift())
    : new Promise((take) => waiting[dialog].push(take));
}
