import { OPTION } from "./tab-stop";

const CONTROL = "a[href], button, input, select, textarea, [tabindex]";
/** With the next Enter or two, the person would change what it is about. */
const CHOICE =
  '[role="radio"], [role="switch"], [role="checkbox"], [aria-haspopup], [role="combobox"], input, select';
/** One of several alike, which takes the focus itself. */
const ROW = `${OPTION}, [role="tab"]`;
const ITEM = `${ROW}, article, li`;
/** In place of one of these comes something else. */
const PAGE = "main, section";
/** What may have a heading of its own. */
const PART = `${ITEM}, ${PAGE}, nav, [role="dialog"]`;
const HEADING = "h1, h2, h3";
/** What has the focus itself where no control in it can. */
const AROUND = `${OPTION}, [role="dialog"], [tabindex]:not([role])`;

/** An element in its row, the nearest of the others first. */
interface Link {
  element: HTMLElement;
  before: readonly Element[];
  after: readonly Element[];
}

/** Where an element stands: itself and all that is around it, from the inside out. */
export type Place = readonly Link[];

export function placeOf(element: Element): Place {
  const place = [];
  for (let at = element; at.parentElement; at = at.parentElement) {
    const row = [...at.parentElement.children];
    const index = row.indexOf(at);
    const [before, after] = [row.slice(0, index).reverse(), row.slice(index + 1)];
    place.push({ element: at as HTMLElement, before, after });
  }
  return place;
}

const isThere = (element: Element): boolean =>
  element.isConnected && element.checkVisibility() && !element.closest("[inert]");

export const canFocus = (element: Element | undefined): boolean =>
  element !== undefined && isThere(element) && !element.matches(":disabled");

/**
 * Who has the focus after the element that stood there: what took its place, the next of its list, or
 * the heading of what it stood in. The element itself, where it is there again.
 */
export function heirOf(place: Place): HTMLElement | undefined {
  const at = place.findIndex(({ element }) => isThere(element));
  const [gone, around] = [place[at - 1], place[at]?.element];
  if (!around) return undefined;
  if (!gone) return canFocus(around) ? around : above(around.parentElement ?? around, around);
  const isBeside = (element: Element) => element.parentElement === around && isThere(element);
  const [before, after] = [gone.before.find(isBeside), gone.after.find(isBeside)];
  const next = gone.element.matches(PAGE) ? undefined : beside(gone.element, around, before, after);
  // From a deed nobody is led into a choice.
  const leads = !next?.matches(CHOICE) || place[0]?.element.matches(CHOICE);
  return (leads && next) || above(around, after);
}

function beside(gone: Element, around: Element, before?: Element, after?: Element) {
  const heirs: Element[] = [];
  let next = before ? before.nextElementSibling : around.firstElementChild;
  for (; next && next !== after; next = next.nextElementSibling) heirs.push(next);
  if (isItem(gone))
    heirs.push(...([after, before].filter((one) => one && isItem(one)) as Element[]));
  for (const heir of heirs) {
    const entry = entryOf(heir);
    if (entry) return entry;
  }
  return undefined;
}

/** One of several, which may stand in a wrapper. */
const isItem = (element: Element): boolean =>
  element.matches(ITEM) || element.querySelectorAll(ITEM).length === 1;

/** Where to begin in something: at the row that it is, its heading or its first control. */
function entryOf(element: Element): HTMLElement | undefined {
  const first = (kind: string) =>
    [element, ...element.querySelectorAll<HTMLElement>(kind)].find(
      (one) => one.matches(kind) && canFocus(one),
    ) as HTMLElement | undefined;
  return (isItem(element) && first(ROW)) || first(HEADING) || first(CONTROL);
}

/**
 * What is around a place before `next` and takes the focus, or the last heading above the place; the
 * page's where there is none.
 */
function above(place: HTMLElement, next?: Element): HTMLElement | undefined {
  const isAbove = (heading: Element) => {
    const under = place.contains(heading) ? next : place;
    const part = heading.closest(PART);
    return (
      isThere(heading) &&
      (!under || heading.compareDocumentPosition(under) === Node.DOCUMENT_POSITION_FOLLOWING) &&
      (!part || part.contains(place))
    );
  };
  for (let around: HTMLElement | null = place; around; around = around.parentElement) {
    if (around.matches(AROUND)) return around;
    const heading = [...around.querySelectorAll<HTMLElement>(HEADING)].findLast(isAbove);
    // One of several that has no heading is named by what stands first in it.
    const heir = heading ?? (around.matches(ITEM) ? entryOf(around) : undefined);
    if (heir) return heir;
  }
  return [...document.querySelectorAll("h1")].find(isThere);
}
