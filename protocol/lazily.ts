import * as eager from "@bufbuild/protobuf/codegenv2";

export type * from "@bufbuild/protobuf/codegenv2";

/** An object that is made only when something first looks into it. */
export function lazily<T extends object>(make: () => T): T {
  const it = {} as T;
  const fill = () => {
    const made = make();
    Object.setPrototypeOf(it, Object.getPrototypeOf(made));
    return Object.defineProperties(it, Object.getOwnPropertyDescriptors(made));
  };
  const unmade: ProxyHandler<object> = {
    get: (_, key) => Reflect.get(fill(), key),
    has: (_, key) => Reflect.has(fill(), key),
  };
  return Object.setPrototypeOf(it, new Proxy({}, unmade));
}

// What describes all messages takes long to work out, and a page needs few of them when it opens.
// The generated code finds these in place of the library's own.

type Path = [number, ...number[]];

export const fileDesc: typeof eager.fileDesc = (code, imports) =>
  lazily(() => eager.fileDesc(code, imports));

export const messageDesc = ((file: eager.GenFile, ...path: Path) =>
  lazily(() => eager.messageDesc(file, ...path))) as typeof eager.messageDesc;

export const enumDesc = ((file: eager.GenFile, ...path: Path) =>
  lazily(() => eager.enumDesc(file, ...path))) as typeof eager.enumDesc;

export const serviceDesc = ((file: eager.GenFile, ...path: Path) =>
  lazily(() => eager.serviceDesc(file, ...path))) as typeof eager.serviceDesc;
