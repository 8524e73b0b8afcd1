/** How long a request may be silent until it is looked whether others get through. */
const SILENT_MS = 4000;

/** How a request is sent. */
export interface Sending {
  /** On a connection of its own, which cannot have been lost before. */
  isAlone: boolean;
  /** Ends it once another try was answered first. */
  lost?: AbortSignal;
  /** Called with every piece that leaves. */
  sent?(): void;
}

/**
 * The answer of a request that may be sent twice. When the network changes, connections are lost without
 * a word, and new ones work at once. So while a request is silent, and once a small call beside it gets
 * through, it is sent again; the first answer counts.
 */
export async function firstAnswer(
  send: (how: Sending) => Promise<Response>,
  getsThrough: () => Promise<boolean>,
): Promise<Response> {
  const [one, other] = [new AbortController(), new AbortController()];
  let hasSent = false;
  const sent = () => {
    hasSent = true;
  };
  const answer = send({ isAlone: false, lost: one.signal, sent });
  let look: NodeJS.Timeout | undefined;
  const isLost = await new Promise<boolean>((tell) => {
    answer.then(
      () => tell(false),
      () => tell(false),
    );
    look = setInterval(async () => {
      const isSilent = !hasSent;
      hasSent = false;
      if (isSilent && (await getsThrough())) tell(true);
    }, SILENT_MS);
  });
  clearInterval(look);
  if (!isLost) return answer;

  const taken = (own: AbortController, loser: AbortController) => (answer: Response) => {
    if (!own.signal.aborted) loser.abort();
    return answer;
  };
  const again = send({ isAlone: true, lost: other.signal });
  return Promise.any([answer.then(taken(one, other)), again.then(taken(other, one))]).catch(
    ({ errors }: AggregateError) => {
      throw errors[0];
    },
  );
}
