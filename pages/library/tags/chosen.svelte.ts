import { noFilter, type TagFilter } from "../../data/tags";

/** What a list is narrowed to, for as long as the window lives. */
export class Chosen {
  filter = $state.raw<TagFilter>(noFilter);
}

export const bedFilter = new Chosen();
export const partFilter = new Chosen();
/** Of the parts that can be put on the open bed. */
export const pickerFilter = new Chosen();
