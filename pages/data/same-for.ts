/** Makes something anew only when it is asked for of other things than the last time. */
export function sameFor<Of extends readonly unknown[], Made>(
  make: (...of: Of) => Made,
): (...of: Of) => Made {
  let last: { of: Of; made: Made } | undefined;
  return (...of) => {
    if (!last || of.some((one, i) => one !== last?.of[i])) last = { of, made: make(...of) };
    return last.made;
  };
}
