/**
 * Sends one change after another: those of quick presses must not overtake each other on the way to
 * the server, where the last to come holds.
 */
export function inOrder(): <T>(send: () => Promise<T>) => Promise<T> {
  let last: Promise<unknown> = Promise.resolve();
  return (send) => {
    const turn = last.then(send);
    last = turn.catch(() => {});
    return turn;
  };
}
