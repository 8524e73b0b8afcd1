/** Those who want to hear of something, until they no longer do. */
export class Hearers<News extends unknown[]> {
  private readonly all = new Set<(...news: News) => void>();

  /** Gives what takes the hearer away again. */
  add(hear: (...news: News) => void): () => void {
    this.all.add(hear);
    return () => void this.all.delete(hear);
  }

  tell(...news: News) {
    for (const hear of [...this.all]) hear(...news);
  }
}
