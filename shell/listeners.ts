/** Those who want to hear of something, until they no longer do. */
export class Listeners<News extends unknown[]> {
  private readonly all = new Set<(...news: News) => void>();

  /** Gives what takes the listener away again. */
  add(listener: (...news: News) => void): () => void {
    this.all.add(listener);
    return () => void this.all.delete(listener);
  }

  tell(...news: News) {
    for (const listener of [...this.all]) listener(...news);
  }
}
