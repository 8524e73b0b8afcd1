import { isFocusFree } from "../../data/kept-focus";
import { OPTION } from "../../kit/tab-stop";

/**
 * For a place where a press leads from one list to the next. Where keys lead on, the list that had the
 * keyboard is gone: the next one gets it as soon as it is there, unless the person has gone elsewhere.
 */
export function stepByStep(place: HTMLElement): () => void {
  const goOn = () => {
    const isLost = isFocusFree();
    const row = isLost && place.querySelector<HTMLElement>(OPTION);
    if (row) row.focus();
    if (row || !isLost) next.disconnect();
  };
  const next = new MutationObserver(goOn);
  const press = ({ detail }: MouseEvent) => {
    next.disconnect();
    // A click that no pointer made was a key's.
    if (detail === 0) next.observe(place, { subtree: true, childList: true });
  };
  place.addEventListener("click", press, { capture: true });
  return () => {
    next.disconnect();
    place.removeEventListener("click", press, { capture: true });
  };
}
