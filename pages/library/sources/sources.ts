import type { Component } from "svelte";
import type { PartsTarget } from "../../incoming/parts-target";
import Onshape from "../onshape/Onshape.svelte";
import ComputerFiles from "./ComputerFiles.svelte";
import LibraryPicker from "./LibraryPicker.svelte";

/** Where a person takes parts from, to bring them to a bed or into the library. */
export interface PartSource {
  value: string;
  label: string;
  shows: Component<{ to: PartsTarget }>;
}

const files: PartSource = { value: "files", label: "Files", shows: ComputerFiles };
const library: PartSource = { value: "library", label: "Library", shows: LibraryPicker };
const onshape: PartSource = { value: "onshape", label: "Onshape", shows: Onshape };

/** What can come onto a bed. */
export const BED_SOURCES: readonly [PartSource, ...PartSource[]] = [files, library, onshape];
/** What can come into the library. */
export const LIBRARY_SOURCES: readonly [PartSource, ...PartSource[]] = [files, onshape];
