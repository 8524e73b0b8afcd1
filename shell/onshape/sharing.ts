/** Runs one at a time. Who asks meanwhile shares one more run, which begins after it. */
export function sharing<T>(run: () => Promise<T>): () => Promise<T> {
  let running: Promise<T> | undefined;
  let following: Promise<T> | undefined;
  const start = (): Promise<T> => {
    if (!running) {
      running = run().finally(() => {
        running = undefined;
      });
      return running;
    }
    const next = () => {
      following = undefined;
      return start();
    };
    following ??= running.then(next, next);
    return following;
  };
  return start;
}
