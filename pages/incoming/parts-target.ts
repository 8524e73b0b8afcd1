import type { OnshapeRef } from "../../protocol";
import type { Bringing } from "./bringing.svelte";

/** A part chosen in Onshape. */
export interface ChosenPart {
  ref: OnshapeRef;
  name: string;
  copies?: number;
}

/** A part of the library, in its newest revision unless another one is named. */
export interface EntryAsked {
  id: string;
  name: string;
  revisionId?: string;
}

/** Where a source of parts puts them: onto a bed, or into the library. */
export interface PartsTarget {
  /** Words for where the parts end up. */
  readonly into: string;
  /** Words for a part that is there. */
  readonly added: string;
  /** The person chooses how many of each. */
  readonly counts: boolean;
  /** The batches on their way. */
  readonly coming: Bringing[];
  addFiles(paths: string[], copies?: number): Promise<void>;
  addOnshape(refs: ChosenPart[]): Promise<void>;
  /** Parts of the library. */
  addEntries?(entries: EntryAsked[], copies?: number): Promise<void>;
}
