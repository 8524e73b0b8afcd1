/** So long a reason may be to stand beside the words that something failed, in characters. */
const SHORT = 80;

/** A problem box's words for a change that failed, with the reason to be read at once if it is short. */
export function failed(why: string): { title: string; details: string[] } {
  const title = "That did not work";
  return why.length <= SHORT
    ? { title: `${title}: ${why}`, details: [] }
    : { title, details: [why] };
}
