const TOOLBAR = 52;
const GAP = 8;
const TAB_BAR = 40;
/** One popped-out notification, with its gap; only so many are shown. */
const POP_OUT = 64;
const MOST_POP_OUTS = 3;
/** The line that tells of more. */
const MORE = 28;

/** Where the toasts begin, in pixels from the window's top: under the pop-outs. */
export function toastTop(popping: number, tabs: boolean): number {
  const popOuts = Math.min(popping, MOST_POP_OUTS) * POP_OUT;
  return (tabs ? TAB_BAR : 0) + TOOLBAR + GAP + popOuts + (popping > MOST_POP_OUTS ? MORE : 0);
}
