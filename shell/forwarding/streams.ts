/** Keeps a page to one open stream of each path: a newer one ends the one before it. */
export class Streams {
  readonly #pages = new Map<string, Map<string, AbortController>>();

  start(page: string, path: string, cancelled: AbortSignal) {
    const open = this.#pages.get(page) ?? new Map<string, AbortController>();
    this.#pages.set(page, open);
    open.get(path)?.abort(new Error("the page opened this stream anew"));

    const handle = new AbortController();
    open.set(path, handle);
    const cancel = () => handle.abort(cancelled.reason);
    // A signal that is already aborted sends no more events, so a listener would wait in vain.
    if (cancelled.aborted) cancel();
    else cancelled.addEventListener("abort", cancel, { once: true });

    const done = () => {
      cancelled.removeEventListener("abort", cancel);
      // When a newer stream has taken the path, the late `done` of the older one must leave the
      // newer entry in place, or `end` would miss it.
      if (open.get(path) === handle) open.delete(path);
    };
    return { signal: handle.signal, done };
  }

  end(page: string) {
    const open = this.#pages.get(page);
    this.#pages.delete(page);
    for (const handle of open?.values() ?? []) handle.abort(new Error("the page has gone"));
  }
}
