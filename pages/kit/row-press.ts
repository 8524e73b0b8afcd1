import { focusInSight, neighbour } from "./tab-stop";

const APART = "a, button, input, select, label, [tabindex], [role=menu], [role=dialog]";

/** A click on a control that stands in the row, or on what opens from it, is the control's alone. */
export function onRow(event: MouseEvent): boolean {
  return (event.target as Element).closest(APART) === event.currentTarget;
}

/** Lets keys press a row, and go from it to the next one where it stands in a list. */
export function pressRow(
  event: KeyboardEvent & { currentTarget: HTMLElement },
  isListed: boolean,
): void {
  const row = event.currentTarget;
  if (event.target !== row) return;
  if (event.key === "Enter" || event.key === " ") {
    event.preventDefault();
    row.click();
  } else if (isListed && (event.key === "ArrowDown" || event.key === "ArrowUp")) {
    event.preventDefault();
    focusInSight(neighbour(row, event.key));
  }
}
