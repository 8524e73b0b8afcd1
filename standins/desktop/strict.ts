import { EventEmitter } from "node:events";

export function unsupported(what: string): never {
  throw new Error(`The desktop stand-in does not support ${what}.`);
}

/** What the language itself and its tools ask of any object. */
const ASKED_OF_ALL = new Set(["then", "toJSON", "inspect", "domain", "__esModule", "default"]);

/** Answers what `target` has and refuses everything else by name, so that nothing fails silently. */
export function strict<T extends object>(name: string, target: T): T {
  const known = (key: string | symbol) =>
    key in target || typeof key === "symbol" || ASKED_OF_ALL.has(key);
  return new Proxy(target, {
    get: (object, key, self) =>
      known(key) ? Reflect.get(object, key, self) : unsupported(`${name}.${String(key)}`),
    set: (object, key, value, self) =>
      known(key)
        ? Reflect.set(object, key, value, self)
        : unsupported(`setting ${name}.${String(key)}`),
  });
}

/** Options that are neither followed nor known to make no difference here are refused. */
export function checkOptions(name: string, given: object, known: readonly string[]): void {
  for (const [key, value] of Object.entries(given)) {
    if (value !== undefined && !known.includes(key)) unsupported(`the option ${key} of ${name}`);
  }
}

/** The base of Electron's objects with events: only the named events can be listened to. */
export class Emitter extends EventEmitter {
  constructor(name: string, events: readonly string[]) {
    super();
    super.on("newListener", (event: string | symbol) => {
      if (!events.includes(String(event))) unsupported(`the event "${String(event)}" of ${name}`);
    });
    // biome-ignore lint/correctness/noConstructorReturn: the derived object is to be the strict one
    return strict(name, this);
  }
}

/** An event whose default a listener may prevent. */
class Cancellable {
  defaultPrevented = false;
  preventDefault = (): void => {
    this.defaultPrevented = true;
  };
}

/** Raises a cancellable event and tells whether it was let through. */
export function allowed(
  emitter: EventEmitter,
  event: string,
  details: object = {},
  ...args: unknown[]
): boolean {
  const raised = Object.assign(new Cancellable(), details);
  emitter.emit(event, raised, ...args);
  return !raised.defaultPrevented;
}
