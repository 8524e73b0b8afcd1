/** The person's part in native dialogs and menus, played by the program that drives the application. */
export type Asked = "open" | "save" | "menu" | "question";

type Take = (answer: unknown) => void;

const given: Record<Asked, unknown[]> = { open: [], save: [], menu: [], question: [] };
const waiting: Record<Asked, Take[]> = { open: [], save: [], menu: [], question: [] };

/** Answers the dialog that is open, or else the next one. */
export function giveAnswer(dialog: Asked, answer: unknown): void {
  const take = waiting[dialog].shift();
  if (take) take(answer);
  else given[dialog].push(answer);
}

/** Waits for the person, as long as it takes or until the question is taken back. */
export function nextAnswer(dialog: Asked, signal?: AbortSignal): Promise<unknown> {
  if (given[dialog].length) return Promise.resolve(given[dialog].shift());
  return new Promise((take) => {
    waiting[dialog].push(take);
    signal?.addEventListener("abort", () => {
      waiting[dialog] = waiting[dialog].filter((one) => one !== take);
      take(undefined);
    });
  });
}
