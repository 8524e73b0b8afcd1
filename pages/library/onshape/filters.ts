import { create } from "@bufbuild/protobuf";
import { type PartFilter, PartFilterSchema } from "../../../protocol";

/** What parts are sorted by where the part registry has no filters of its own. */
const STANDING_FILTERS = [
  { key: "printable", label: "Printable", offer: true, position: 10 },
  { key: "bought", label: "Bought hardware", fold: true, standard: true, position: 20 },
  { key: "cut", label: "Cut from sheet", fold: true, position: 30 },
].map((filter) => create(PartFilterSchema, filter));

/** The filters in force, in their order. */
export function filtersOf(said: readonly PartFilter[]): PartFilter[] {
  const filters = said.length > 0 ? said : STANDING_FILTERS;
  return filters.toSorted((a, b) => a.position - b.position);
}
