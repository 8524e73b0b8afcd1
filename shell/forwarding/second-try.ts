/** How long a request may be silent until it is looked whether others get through. */
const SILENT_MS = 4000;
/** What a slow line carries in that time, in bytes. */
const SLOW = 2 ** 20;
/** Of what has left this program, so much may still wait in the system. */
const MOST = 8 * SLOW;

/** How a request that may be sent twice fares beside others. */
interface Others {
  /** Whether a small call beside it is answered. */
  getThrough(): Promise<boolean>;
  /** Told when only the second try was answered. */
  lost(): void;
}

/** How a request is sent. */
export interface Sending {
  /** On a connection of its own, which cannot have been lost before. */
  isAlone: boolean;
  /** Ends it once another try was answered first. */
  lost?: AbortSignal;
  /** Called with the size of every piece that leaves. */
  sent?(bytes: number): void;
}

/**
 * The answer of a request that may be sent twice. When the network changes, connections are lost without
 * a word, and new ones work at once. So while a request is silent, and once a small call beside it gets
 * through, it is sent again; the first answer counts.
 */
export async function firstAnswer(
  send: (how: Sending) => Promise<Response>,
  others: Others,
): Promise<Response> {
  const [one, other] = [new AbortController(), new AbortController()];
  let onItsWay = 0;
  const sent = (bytes: number) => {
    onItsWay = Math.min(onItsWay + bytes, MOST);
  };
  const answer = send({ isAlone: false, lost: one.signal, sent });
  let look: NodeJS.Timeout | undefined;
  const isLost = await new Promise<boolean>((tell) => {
    answer.then(
      () => tell(false),
      () => tell(false),
    );
    look = setInterval(async () => {
      const isSilent = onItsWay === 0;
      onItsWay = Math.max(onItsWay - SLOW, 0);
      if (isSilent && (await others.getThrough())) tell(true);
    }, SILENT_MS);
  });
  clearInterval(look);
  if (!isLost) return answer;

  const again = send({ isAlone: true, lost: other.signal });
  const first = answer.then((given) => {
    if (!one.signal.aborted) other.abort();
    return given;
  });
  const second = again.then((given) => {
    if (other.signal.aborted) return given;
    one.abort();
    others.lost();
    return given;
  });
  return Promise.any([first, second]).catch(({ errors }: AggregateError) => {
    throw errors[0];
  });
}
