/** Gives up an answer that nobody reads: it would hold its connection. */
export const discard = ({ body }: Response) => void body?.cancel().catch(() => {});
