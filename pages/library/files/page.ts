import type { Snippet } from "svelte";
import type { FileItem } from "./items";

export interface MenuLine {
  /** Empty for a line between the others. */
  label: string;
  onclick?: () => unknown;
  disabled?: boolean | undefined;
}

/** What a page lists in its browser, and lets a person do with it. */
export interface Page {
  /** Everything that may be shown, at any depth. */
  readonly items: readonly FileItem[];
  /** It is still reading its list, or looking for more that a search finds. */
  readonly loading?: boolean | undefined;
  /** It keeps back items that are not to be shown now. */
  readonly narrowed?: boolean | undefined;
  /** The name of the top. */
  readonly top?: string | undefined;
  /** One thing that is listed, and several. */
  readonly noun?: readonly [string, string] | undefined;
  /** Stands at the end of an item's name. */
  readonly trail?: Snippet<[FileItem]> | undefined;
  /** What that wants before a column has its room, in pixels. */
  readonly trailRoom?: number | undefined;
  /** Opens files, never folders. */
  readonly onopen?: ((items: FileItem[]) => unknown) | undefined;
  /** Moves items into a folder; without it they stay where they are. */
  readonly onmove?: ((ids: string[], to: string) => unknown) | undefined;
  readonly onrename?: ((id: string, name: string) => unknown) | undefined;
  /** Makes a folder inside another and gives its id, or nothing when that failed. */
  readonly onnewfolder?:
    | ((folder: string, name: string) => Promise<string | undefined>)
    | undefined;
  /** The page's own lines of the menu for some items, or for the open folder when there are none. */
  readonly menu?: ((items: FileItem[]) => MenuLine[]) | undefined;
}
