/**
 * The same answer, which calls `done` when its body has ended, failed or is no longer wanted. `hear`
 * may watch over the wait for each piece.
 */
export function followed(
  answer: Response,
  done: () => void,
  hear = <T>(piece: Promise<T>) => piece,
): Response {
  if (!answer.body) {
    done();
    return answer;
  }
  const reader = answer.body.getReader();
  const body = new ReadableStream<Uint8Array>({
    async pull(controller) {
      try {
        const next = await hear(reader.read());
        if (!next.done) return controller.enqueue(next.value);
        controller.close();
      } catch (failure) {
        controller.error(failure);
        // It may be we who wait no longer.
        reader.cancel(failure).catch(() => {});
      }
      done();
    },
    cancel(why) {
      done();
      return reader.cancel(why);
    },
  });
  const { status, statusText, headers } = answer;
  return new Response(body, { status, statusText, headers });
}
