/** Names an element `keyed` while the Tab key has led into it, to draw a frame around it then. */
export function keyed(element: HTMLElement): () => void {
  const came = ({ key }: KeyboardEvent) => key === "Tab" && element.classList.add("keyed");
  const left = () => element.classList.remove("keyed");
  element.addEventListener("keyup", came);
  element.addEventListener("pointerdown", left);
  element.addEventListener("focusout", left);
  return () => {
    element.removeEventListener("keyup", came);
    element.removeEventListener("pointerdown", left);
    element.removeEventListener("focusout", left);
  };
}
