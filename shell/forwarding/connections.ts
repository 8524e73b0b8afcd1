/**
 * Where Node keeps the client behind `fetch`, which it offers no other way to. From version 26 on the
 * second holds another, for older programs.
 */
const PLACES = [2, 1].map((version) => Symbol.for(`undici.globalDispatcher.${version}`));

const usualClient = () => PLACES.map((place) => Reflect.get(globalThis, place)).find(Boolean);

let alone: unknown;

/** A client that makes a new connection for each request, where the usual one may take one from before. */
export function newConnections(): unknown {
  const usual = usualClient();
  alone ??= usual && new usual.constructor({ pipelining: 0 });
  return alone;
}

/** Has every request from now on take a new connection or one that was made since. */
export function leaveConnections(): void {
  const usual = usualClient();
  const next = usual && new usual.constructor();
  for (const place of PLACES)
    if (Reflect.has(globalThis, place)) Reflect.set(globalThis, place, next);
}

/** How long a server may take to say anything at all. */
const WORD_MS = 3000;

const asking = new Map<string, Promise<boolean>>();

/**
 * Whether the server at an address says anything on a new connection to whoever has its token. However
 * many want to know, it is asked once.
 */
export function getsThrough(address: string, authorization: string): Promise<boolean> {
  const server = new URL(address).origin;
  const before = asking.get(server);
  if (before) return before;
  const headers = { Authorization: authorization };
  const signal = AbortSignal.timeout(WORD_MS);
  const how = { method: "HEAD", headers, redirect: "manual", signal };
  const answer = fetch(server, { ...how, dispatcher: newConnections() } as RequestInit).then(
    () => true,
    () => false,
  );
  asking.set(server, answer);
  void answer.then(() => asking.delete(server));
  return answer;
}
