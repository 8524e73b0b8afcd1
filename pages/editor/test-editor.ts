import { create } from "@bufbuild/protobuf";
import type { ConnectRouter } from "@connectrpc/connect";
import { expect } from "vitest";
import { type Bed, type BedItem, BedItemSchema, BedSchema, BedState } from "../../protocol";
import { serve } from "../server/fake-server";
import { FakeBeds } from "./document/fake-beds";
import { Editor } from "./editor";

// For tests of what is done to plates.

/** A part by its name and how far to the right it lies, as "a5"; without a number it has no place. */
export function part(text: string): BedItem {
  const x = text.slice(1);
  return create(BedItemSchema, {
    id: text.charAt(0),
    ...(x && { placement: { x: Number(x) } }),
  });
}

/** Plates written down as "A:a5 b0 B:c", all of one set unless they say otherwise. */
export function plates(text: string, more: Partial<Bed> = {}): Bed[] {
  const list: Bed[] = [];
  for (const word of text.split(" ")) {
    const [, id, first = word] = /^(\w+):(.*)$/.exec(word) ?? [];
    if (id)
      list.push({
        ...create(BedSchema, { id, groupId: "set", version: 1, state: BedState.HELD }),
        ...more,
      });
    const last = list.at(-1);
    if (last && first) last.items = [...last.items, part(first)];
  }
  return list;
}

export function written(list: readonly Bed[]): string {
  return list
    .map(({ id, items }) => `${id}:${items.map((it) => it.id + (it.placement?.x ?? "")).join(" ")}`)
    .join(" ");
}

export const wait = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

/** Opens the first of these beds; `more` answers what else is asked of the server. */
export async function open(
  beds: Bed[],
  { view = [] as string[], more = (_: ConnectRouter) => {} } = {},
) {
  const server = new FakeBeds(...beds);
  serve((router) => {
    server.routes(router);
    more(router);
  });
  const editor = new Editor(beds[0]?.id ?? "", view);
  const { document } = editor;
  await document.load();
  /** What the person sees and what the server has, which are the same once all is saved. */
  const kept = () => {
    expect(document.settled).toBe(true);
    expect(written(server.beds)).toBe(written(document.plates));
    return written(document.plates);
  };
  return { server, document, editor, kept };
}

/** Moves a part to the right or left, or to another plate. */
export const move = (editor: Editor, id: string, x: number, bed = "") =>
  editor.edits.move(new Map([[id, { bed, x, y: 0, yaw: 0 }]]));
