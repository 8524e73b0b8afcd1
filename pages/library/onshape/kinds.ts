import { type OnshapePart, type Registration, RegistryState } from "../../../protocol";

/** One thing to print: parts that are alike, and how many of it there are. */
export interface PartKind {
  key: string;
  name: string;
  /** The first one stands for them all. */
  parts: [OnshapePart, ...OnshapePart[]];
  count: number;
  /** They are alike by name, and it is not known yet whether they are copies. */
  checking: boolean;
}

/** The part in all its configurations. */
export function partKey(part: OnshapePart, partId = part.partId): string {
  const { documentId, elementId, microversion } = part;
  return `${documentId}/${elementId}/${partId}${microversion && `@${microversion}`}`;
}

const keyOf = (part: OnshapePart, partId?: string) =>
  `${partKey(part, partId)}/${part.configuration}`;

const countOf = ({ count }: OnshapePart) => Math.max(1, count);

const kindOf = (part: OnshapePart): PartKind => ({
  key: keyOf(part),
  name: part.name,
  parts: [part],
  count: countOf(part),
  checking: false,
});

function join(kind: PartKind, part: OnshapePart): void {
  kind.parts.push(part);
  kind.count += countOf(part);
}

/** The parts of a studio with each copy counted to what it copies, or an assembly's as they are. */
export function kindsOf(parts: readonly OnshapePart[], studio: boolean): PartKind[] {
  const kinds: PartKind[] = [];
  const byKey = new Map<string, PartKind>();
  for (const part of parts) {
    const { sameAs, partId } = part;
    const copied =
      studio && sameAs && sameAs !== partId ? byKey.get(keyOf(part, sameAs)) : undefined;
    if (copied) {
      join(copied, part);
      continue;
    }
    const kind = kindOf(part);
    byKey.set(kind.key, kind);
    kinds.push(kind);
  }
  return kinds;
}

/** The parts of a studio before it is known which are copies. */
export function kindsByName(parts: readonly OnshapePart[]): PartKind[] {
  const kinds = new Map<string, PartKind>();
  for (const part of parts) {
    const name = `${part.name}\0${part.configuration}`;
    const alike = kinds.get(name);
    if (alike) {
      join(alike, part);
      alike.checking = true;
    } else {
      kinds.set(name, kindOf(part));
    }
  }
  return [...kinds.values()];
}

/** What the part registry says of it, where it knows it. */
export function registered({ parts: [first] }: PartKind): Registration | undefined {
  const { registration } = first;
  const { KNOWN, CHANGED } = RegistryState;
  return registration?.state === KNOWN || registration?.state === CHANGED
    ? registration
    : undefined;
}

/** What tells it from the other ways its part is made. */
export function wayLabel(kind: PartKind): string {
  return registered(kind)?.variant || kind.parts[0].variant || "Default";
}

/** What it is called where it is brought to. */
export function takenName({ parts: [{ name, variant }] }: PartKind): string {
  return variant ? `${name} · ${variant}` : name;
}

export function factsOf(kind: PartKind): string[] {
  return (registered(kind)?.facts ?? []).map(({ key, value }) => `${key}: ${value}`);
}
