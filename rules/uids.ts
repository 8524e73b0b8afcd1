/** An id that a part may have engraved, in letters of either case. */
export const isUid = (text: string) => /^[a-z0-9-]{1,64}$/i.test(text);

/** How many letters of an engraved id are needed to look for it. */
export const UID_MIN = 3;

/** A text as engraved ids are searched: its letters and digits, small. */
export function uidLetters(text: string): string {
  return text.toLowerCase().replace(/[^a-z0-9]/g, "");
}
