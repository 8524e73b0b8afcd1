/*
 * Joins a document and its window: outgoing messages go as JSON through a function found on the
 * global object, and incoming ones go to the taker registered for their kind. Large messages are
 * fetched, and a chain of promises keeps the order of arrival.
 */
import type { Link, PageEnd, PageFacts, PageState, WindowMessage } from "./messages";

/** Ties a new document to its window. */
export function openLink(facts: PageFacts, state: PageState): Link {
  const globals = window as unknown as Record<string, unknown>;
  const wire = globals[`${facts.name}Wire`] as (message: string) => void;
  delete globals[`${facts.name}Wire`];
  // Held now, so a page that replaces window.fetch later does not affect parcels.
  const { fetch } = window;
  const takers = new Map<string, (message: never) => void>();
  const take = (message: WindowMessage) => takers.get(message.kind)?.(message as never);

  // Later messages wait for a parcel that is still on its way.
  let parcels = 0;
  let inOrder: Promise<unknown> = Promise.resolve();
  const end: PageEnd = {
    state,
    files: new Map(),
    pointer: { x: 0, y: 0 },
    receive(message) {
      if (message.kind === "parcel") {
        parcels++;
        inOrder = inOrder
          .then(() => fetch(`${facts.loopback.replace("*", "0")}/parcel/${message.id}`))
          .then((response) => response.json())
          .then(take)
          .finally(() => parcels--);
      } else if (parcels) {
        // A state message that follows an unfinished parcel is taken after it, not before.
        inOrder = inOrder.then(() => take(message));
      } else {
        take(message);
      }
    },
  };
  Object.defineProperty(window, facts.name, { value: end });
  return {
    end,
    tell: (message) => wire(JSON.stringify(message)),
    // One taker per kind: a second registration replaces the first.
    take: (kind, run) => takers.set(kind, run),
  };
}
