import {
  type BedItem,
  type MarkPlace,
  type PartMark,
  PartMarkMode,
  type Registration,
  RegistryState,
} from "../protocol";

/** What the part registry has of a part, to be cut into it. */
export interface RegistryLine {
  text: string;
  /** Cut on its own, not under the part's id. */
  apart: boolean;
  place: MarkPlace | undefined;
}

/** A part as far as its registry lines go. */
type Marked = Pick<BedItem, "registration" | "versionMark" | "codeMark">;

export function known(registration: Registration | undefined): registration is Registration {
  return registration?.state === RegistryState.KNOWN;
}

function lineOf(text: string, mark: PartMark | undefined): RegistryLine | undefined {
  if (!text || mark?.mode === PartMarkMode.OFF) return undefined;
  return { text, apart: mark?.mode === PartMarkMode.APART, place: mark?.place };
}

export function linesOf({ registration, versionMark, codeMark }: Marked): {
  version: RegistryLine | undefined;
  codes: RegistryLine | undefined;
} {
  if (!known(registration)) return { version: undefined, codes: undefined };
  return {
    version: lineOf(registration.versionMark, versionMark),
    codes: lineOf(registration.codeMark, codeMark),
  };
}

export function hasLines(part: Marked): boolean {
  const { version, codes } = linesOf(part);
  return version !== undefined || codes !== undefined;
}

/** A line stands under the part's id. */
export function stacked(part: Marked): boolean {
  const { version, codes } = linesOf(part);
  return [version, codes].some((line) => line && !line.apart);
}
