/**
 * Takes what the shell says now and every change after it; call what it gives back to stop.
 * A change that arrives first is newer than the answer.
 */
export function followShell<T>(
  ask: () => Promise<T>,
  subscribe: (listener: (now: T) => void) => () => void,
  take: (now: T) => void,
): () => void {
  let answered = false;
  const unsubscribe = subscribe((now) => {
    answered = true;
    take(now);
  });
  ask().then(
    (now) => {
      if (!answered) take(now);
    },
    () => {},
  );
  return () => {
    answered = true;
    unsubscribe();
  };
}
