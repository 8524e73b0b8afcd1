/** What Enter and Escape do on a card. Where nothing is given, the key is left alone. */
interface CardKeys {
  onenter?: (() => unknown) | undefined;
  onescape?: (() => unknown) | undefined;
}

/** These have Enter for themselves. */
const OWN_ENTER = "input, textarea, select, button, a, [role=button], [role=radio]";

/** Does what a key means to the card that is in front, unless something else has taken the key. */
export function pressOnCard(event: KeyboardEvent, { onenter, onescape }: CardKeys): void {
  // A key that is held down means one card, not all that follow.
  if (event.defaultPrevented || event.isComposing || event.repeat) return;
  const own = event.target instanceof Element && event.target.closest(OWN_ENTER);
  let act: (() => unknown) | undefined;
  if (event.key === "Escape") act = onescape;
  if (event.key === "Enter" && !own) act = onenter;
  if (!act) return;
  event.preventDefault();
  act();
}
