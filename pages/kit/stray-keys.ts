import { fieldTypedIn } from "./meant-for-page";

/** The longest pause within what somebody types. */
const TYPING_MS = 1500;

/**
 * Drops the keys that go on with a text whose field is gone, as others deleted what it was about: they
 * would do something to what is still there.
 */
export function dropStrayKeys(): void {
  let typed: { field: Element; at: number } | undefined;
  const end = () => {
    typed = undefined;
  };
  const key = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, timeStamp: at } = event;
    const field = fieldTypedIn();
    const leaves = key === "Escape" || key === "Tab";
    if (field) {
      // By these keys a person lets a field go.
      typed = leaves || key === "Enter" || ctrlKey || metaKey ? undefined : { field, at };
    } else if (!typed || typed.field.isConnected || at - typed.at > TYPING_MS || leaves) {
      end();
    } else {
      typed.at = at;
      event.preventDefault();
      event.stopImmediatePropagation();
    }
  };
  addEventListener("pointerdown", end, { capture: true, passive: true });
  addEventListener("keydown", key, { capture: true });
}
