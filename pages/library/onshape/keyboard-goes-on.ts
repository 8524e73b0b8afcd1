/**
 * Where keys lead from one list to the next, the list that had the keyboard is gone: the next one
 * gets it as soon as it is there, unless the person has gone elsewhere meanwhile.
 */
export function keyboardGoesOn(browser: HTMLElement): () => void {
  const go = () => {
    const isLost = document.activeElement === document.body;
    const row = isLost && browser.querySelector<HTMLElement>("[role=option]");
    if (row) row.focus();
    if (row || !isLost) next.disconnect();
  };
  const next = new MutationObserver(go);
  const led = ({ detail }: MouseEvent) => {
    // A click that no pointer made was a key's.
    if (detail === 0) next.observe(browser, { subtree: true, childList: true });
    else next.disconnect();
  };
  browser.addEventListener("click", led, { capture: true });
  return () => {
    next.disconnect();
    browser.removeEventListener("click", led, { capture: true });
  };
}
