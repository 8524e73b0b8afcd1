import { SvelteMap } from "svelte/reactivity";
import { lasting } from "../../data/onshape-links";
import { onshape } from "../../server/transport";
import { keep, kept } from "./picture-store";

/** How long the picture of something that people still work on is good for. */
const CURRENT_MS = 3_600_000;

/** By their links in Onshape: the pictures asked for, and the addresses of those that are here. */
const pictures = new Map<string, Promise<string>>();
const fetched = new SvelteMap<string, { address: string; at: number }>();

/** The address of a picture that is here already. */
export function pictureNow(link: string): string | undefined {
  return fetched.get(link)?.address;
}

/** It is here, and looks no other way by now. */
export function isCurrent(link: string): boolean {
  const here = fetched.get(link);
  // Below 0 where the clock was set back.
  return here !== undefined && (lasting(link) || Math.abs(Date.now() - here.at) < CURRENT_MS);
}

/** The address of a picture, asked for once however many want it; empty when there is none. */
export function picture(link: string): Promise<string> {
  if (!link) return Promise.resolve("");
  const here = fetched.get(link);
  if (here && !isCurrent(link)) {
    pictures.delete(link);
    // It does until the next is there.
    here.at = Date.now();
  }
  const asked = pictures.get(link) ?? ask(link);
  pictures.set(link, asked);
  return asked;
}

async function ask(link: string): Promise<string> {
  const image = await imageAt(link).catch(() => undefined);
  const before = fetched.get(link)?.address;
  if (!image) {
    // Whoever wants it later asks again.
    pictures.delete(link);
    return before ?? "";
  }
  if (before) URL.revokeObjectURL(before);
  const address = URL.createObjectURL(image);
  fetched.set(link, { address, at: Date.now() });
  return address;
}

async function imageAt(link: string): Promise<Blob | undefined> {
  const isLasting = lasting(link);
  const before = isLasting ? await kept(link) : undefined;
  if (before) return before;
  const { png } = await onshape.thumbnail({ href: link });
  if (png.length === 0) return undefined;
  const image = new Blob([new Uint8Array(png)], { type: "image/png" });
  if (isLasting) void keep(link, image);
  return image;
}
