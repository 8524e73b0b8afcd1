let drawing: Promise<void> | undefined;

/** A page begins to draw itself; what this gives back says that it has. */
export function beginDrawing(): () => void {
  let drawn = () => {};
  drawing = new Promise<void>((done) => {
    drawn = done;
  }).then(() => {
    drawing = undefined;
  });
  return drawn;
}

/**
 * Settles once the page has drawn itself; there is nothing to wait for afterwards. What is asked of
 * the server before that would hold the drawing up.
 */
export const firstDrawing = (): Promise<void> | undefined => drawing;
