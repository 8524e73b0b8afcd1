import {
  type DescMethodUnary,
  fromBinary,
  type Message,
  type MessageInitShape,
  toBinary,
} from "@bufbuild/protobuf";
import type { GenMessage } from "@bufbuild/protobuf/codegenv2";
import { BinaryReader, BinaryWriter, WireType } from "@bufbuild/protobuf/wire";
import { EmptySchema } from "@bufbuild/protobuf/wkt";
import { keep } from "./compare";
import { transport } from "./transport";

// Thousands of records come again at every connection, hardly one of them changed. Each remembers
// its bytes, so that only what is new is decoded, and only what is new is encoded.

/** An answer that is a list holds its records in this field, and a record its id. */
const FIRST = 1;
/** How long a turn of decoding may take, in ms. */
const TURN_MS = 8;

type Stored = Message & { id: string };

const bytesOf = new WeakMap<Stored, Uint8Array>();

export function encodeList<T extends Stored>(schema: GenMessage<T>, list: T[]): Uint8Array {
  const writer = new BinaryWriter();
  for (const record of list) {
    const bytes = bytesOf.get(record) ?? toBinary(schema, record);
    bytesOf.set(record, bytes);
    writer.tag(FIRST, WireType.LengthDelimited).bytes(bytes);
  }
  return writer.finish();
}

export function decodeList<T extends Stored>(
  schema: GenMessage<T>,
  bytes: Uint8Array,
): Promise<T[]> {
  return recordsOf(schema, fromBinary(EmptySchema, bytes));
}

/** Asks the server for a list of which some records are `known`. */
export async function readList<T extends Stored, I extends Message>(
  method: DescMethodUnary<GenMessage<I>>,
  request: MessageInitShape<GenMessage<I>>,
  schema: GenMessage<T>,
  known: T[] = [],
): Promise<T[]> {
  // Taken for an empty message, the answer is cut into its records and none is decoded yet.
  const uncut = { ...method, output: EmptySchema };
  const { message } = await transport.unary(uncut, undefined, undefined, undefined, request);
  return recordsOf(schema, message, known);
}

/** Decodes a list in turns, between which the page hears clicks. */
async function recordsOf<T extends Stored>(
  schema: GenMessage<T>,
  message: Message,
  known: T[] = [],
): Promise<T[]> {
  const before = new Map(known.map((record) => [record.id, record]));
  const list: T[] = [];
  let begun = performance.now();
  for (const piece of piecesOf(message)) {
    list.push(decode(schema, piece, before.get(idIn(piece))));
    if (performance.now() - begun < TURN_MS) continue;
    await new Promise((resolve) => setTimeout(resolve));
    begun = performance.now();
  }
  return list;
}

function piecesOf({ $unknown = [] }: Message): Uint8Array[] {
  return $unknown
    .filter(({ no }) => no === FIRST)
    .map(({ data }) => new BinaryReader(data).bytes());
}

function decode<T extends Stored>(schema: GenMessage<T>, piece: Uint8Array, before?: T): T {
  if (before && isEqual(piece, bytesOf.get(before))) return before;
  const record = keep(before, fromBinary(schema, piece) as T);
  // A copy, which does not hold on to the whole answer.
  bytesOf.set(record, piece.slice());
  return record;
}

function idIn(piece: Uint8Array): string {
  const reader = new BinaryReader(piece);
  return piece.length > 0 && reader.tag()[0] === FIRST ? reader.string() : "";
}

export function isEqual(a: Uint8Array, b: Uint8Array | undefined): boolean {
  if (a.length !== b?.length) return false;
  // Millions of bytes at every connection: `every` takes five times as long.
  for (let i = 0; i < a.length; i++) if (a[i] !== b[i]) return false;
  return true;
}
