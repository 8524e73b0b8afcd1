import { focusInSight, rowBy } from "./tab-stop";

const STEPS = ["ArrowDown", "ArrowUp"];
const ENDS = ["Home", "End"];
const APART = "a, button, input, select, label, [tabindex], [role=menu], [role=dialog]";

/** A click on a control that stands in the row, or on what opens from it, is the control's alone. */
export function onRow(event: MouseEvent): boolean {
  return (event.target as Element).closest(APART) === event.currentTarget;
}

/**
 * Lets keys press a row, and go from it to others where it stands in a list. In the sidebar only the
 * arrows do: from there, the others are for the page that was opened.
 */
export function pressRow(
  event: KeyboardEvent & { currentTarget: HTMLElement },
  isListed: boolean,
  variant?: "list" | "sidebar",
): void {
  const row = event.currentTarget;
  if (event.target !== row) return;
  if (event.key === "Enter" || event.key === " ") {
    event.preventDefault();
    row.click();
    return;
  }
  const ways = variant === "sidebar" ? STEPS : [...STEPS, ...ENDS];
  if (!isListed || !ways.includes(event.key)) return;
  event.preventDefault();
  focusInSight(rowBy(event.key, row));
}
