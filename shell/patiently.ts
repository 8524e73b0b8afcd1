/**
 * Reads about a path, and not again until that is answered: a drive that has stopped answering keeps a
 * thread for each read. Who asks waits for so long, and then gets what `late` gives or throws.
 */
export function patiently<T>(
  read: (path: string) => Promise<T>,
  ms: number,
  late: (path: string) => T,
) {
  const waiting = new Map<string, Promise<T>>();
  return (path: string): Promise<T> => {
    const answer = waiting.get(path) ?? read(path).finally(() => waiting.delete(path));
    waiting.set(path, answer);
    const over = new Promise((done) => setTimeout(done, ms).unref());
    return Promise.race([answer, over.then(() => late(path))]);
  };
}
