import type { Browser } from "./browser.svelte";
import type { MenuLine } from "./page";
import { one } from "./picks";

/** The lines of the menu for an item and those picked with it, or for empty space. */
export function menuFor(browser: Browser, id: string | undefined): MenuLine[] {
  const { listing, naming, page, shown } = browser;
  naming.commit();
  if (id !== undefined && !shown.picks.picked.has(id)) shown.picks = one(id);
  const items = id === undefined ? [] : listing.chosen;
  const [only, ...others] = items;
  const parts: MenuLine[][] = [
    only ? [{ label: "Open", onclick: () => browser.open(items) }] : [],
    page.menu?.(items) ?? [],
    [
      ...(page.onrename && only && others.length === 0
        ? [{ label: "Rename", onclick: () => naming.begin(only) }]
        : []),
      ...(page.onnewfolder ? [{ label: "New folder", onclick: () => naming.newFolder() }] : []),
    ],
  ];
  return parts
    .filter((lines) => lines.length > 0)
    .flatMap((lines, place) => (place > 0 ? [{ label: "" }, ...lines] : lines));
}
