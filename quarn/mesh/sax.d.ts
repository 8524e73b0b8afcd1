declare module "sax" {
  interface Parser {
    onopentag(tag: { name: string; attributes: Record<string, string> }): void;
    onclosetag(name: string): void;
    ontext(text: string): void;
    onerror(): void;
    /** The last one; nothing more is read until it is taken away. */
    error: Error | null;
    write(text: string): Parser;
    close(): void;
  }
  const sax: {
    parser(strict: boolean, options: { position: boolean; maxTagDepth: number }): Parser;
  };
  export default sax;
}
