import sax from "sax";
import { Unreadable } from "./unreadable";

const PIECE = 64 * 1024;

/** No file that somebody made nests its tags as deep. */
const DEEPEST = 100;

/** Some programs write names with an "&" in them, or more after the last tag. */
const MOST_FLAWS = 100;

/** An opened tag. Names are told without the prefixes that some programs put before them. */
export interface Tag {
  name: string;
  /** The tags around it, the outermost first. */
  around: readonly string[];
  attribute(name: string): string | undefined;
}

interface Listener {
  opened(tag: Tag): void;
  closed?(name: string): void;
  /** What stands between the tags, in as many pieces as it comes. */
  text?(text: string, around: readonly string[]): void;
}

const bare = (name: string) => name.slice(name.indexOf(":") + 1);

/** Reads an XML file from its start to its end. */
export function readXml(bytes: Uint8Array, { opened, closed, text }: Listener): void {
  const parser = sax.parser(true, { position: false, maxTagDepth: DEEPEST });
  const open: string[] = [];
  parser.onopentag = ({ name, attributes }) => {
    const attribute = (wanted: string) => {
      if (Object.hasOwn(attributes, wanted)) return attributes[wanted];
      const prefixed = Object.keys(attributes).find((key) => key.endsWith(`:${wanted}`));
      return prefixed && attributes[prefixed];
    };
    const tag = { name: bare(name), around: open, attribute };
    opened(tag);
    open.push(tag.name);
  };
  parser.onclosetag = (name) => {
    open.pop();
    closed?.(bare(name));
  };
  parser.ontext = (piece) => text?.(piece, open);
  let flaws = 0;
  parser.onerror = () => {
    flaws += 1;
    if (flaws > MOST_FLAWS) throw new Unreadable("the file is damaged");
    parser.error = null;
  };
  const decoder = new TextDecoder();
  for (let at = 0; at < bytes.length; at += PIECE)
    parser.write(decoder.decode(bytes.subarray(at, at + PIECE), { stream: true }));
  if (open.length > 0) throw new Unreadable("the file is damaged: its end is missing");
  parser.close();
}
