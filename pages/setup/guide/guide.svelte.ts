import { type Family, familyOf } from "../families";
import { partsFor } from "./guide-parts";

interface Start {
  model?: string;
  /** LAN Only is known to be on already. */
  lanOnly?: boolean;
  /** It ends with noting the access code. */
  code?: boolean;
  /** The index of the part to open at. */
  at?: number | undefined;
}

/** How far a person is in getting one printer ready. */
export class Guide {
  family = $state<Family>("a");
  at = $state(0);
  lanOnly = $state(false);
  readonly code: boolean;

  readonly parts = $derived.by(() => partsFor(this.family, this.code));
  readonly part = $derived(this.parts[this.at] ?? this.parts.at(-1));
  /** Past what is known to be done. */
  readonly first = $derived(
    this.lanOnly
      ? Math.max(
          0,
          this.parts.findIndex((part) => !part.lanOnly),
        )
      : 0,
  );
  readonly last = $derived(this.at >= this.parts.length - 1);

  constructor({ model = "", lanOnly = false, code = true, at }: Start = {}) {
    this.family = familyOf(model) ?? "a";
    this.lanOnly = lanOnly;
    this.code = code;
    this.at = at ?? this.first;
  }

  done(index: number): boolean {
    return this.lanOnly && Boolean(this.parts[index]?.lanOnly);
  }

  show(family: Family): void {
    if (family === this.family) return;
    this.family = family;
    this.at = this.first;
  }

  next(): void {
    if (!this.last) this.at++;
  }

  back(): void {
    if (this.at > 0) this.at--;
  }
}
