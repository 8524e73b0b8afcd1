import { plural } from "../../data/formats";
import { sameTag, type TagFilter, type Tagged, tally } from "../../data/tags";
import type { MultiOption } from "../../kit/floating/multi-choice";

const TAG = "tag:";
const BY = "by:";

/** What a list can be narrowed to, and what of it is chosen. */
interface TagChoices {
  options: MultiOption[];
  value: string[];
}

/** The words in use, then those of the filter that nothing carries any more. */
export function tagChoices(
  things: readonly Tagged[],
  filter: TagFilter,
  noun: readonly [string, string],
): TagChoices {
  const inUse = tally(things);
  const group = (
    kind: string,
    words: { label: string; count: number }[],
    wanted: string[],
    more: (label: string) => Pick<MultiOption, "label" | "group">,
  ) => {
    const used = (word: string) => words.find(({ label }) => sameTag(label, word))?.label;
    const option = (label: string, detail: string) => ({
      value: kind + label,
      detail,
      ...more(label),
    });
    return {
      options: [
        ...words.map(({ label, count }) => option(label, plural(count, ...noun))),
        ...wanted.filter((word) => !used(word)).map((word) => option(word, "none now")),
      ],
      value: wanted.map((word) => kind + (used(word) ?? word)),
    };
  };
  const tags = group(TAG, inUse.tags, filter.tags, (label) => ({ label, group: "Tags" }));
  const by = group(BY, inUse.by, filter.by ? [filter.by] : [], (label) => ({
    label: `by ${label}`,
    group: "Added by",
  }));
  return { options: [...tags.options, ...by.options], value: [...tags.value, ...by.value] };
}

/** The filter that choices mean. A second person chosen takes the place of the first. */
export function filterOf(value: readonly string[], before: readonly string[]): TagFilter {
  const of = (kind: string) => value.filter((one) => one.startsWith(kind));
  const people = of(BY);
  const by = people.length > 1 ? people.find((one) => !before.includes(one)) : people[0];
  return { tags: of(TAG).map((tag) => tag.slice(TAG.length)), by: by?.slice(BY.length) ?? "" };
}
