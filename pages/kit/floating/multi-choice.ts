export interface MultiOption {
  value: string;
  label: string;
  /** A second, smaller line. */
  detail?: string;
  group?: string;
  /** Choosing it drops every other choice. */
  alone?: boolean;
  disabled?: boolean;
}

/** The chosen values after an option was pressed. */
export function toggled(
  options: readonly MultiOption[],
  chosen: readonly string[],
  pressed: MultiOption,
): string[] {
  if (chosen.includes(pressed.value)) return chosen.filter((value) => value !== pressed.value);
  if (pressed.alone) return [pressed.value];
  const alone = new Set(options.filter((option) => option.alone).map((option) => option.value));
  return [...chosen.filter((value) => !alone.has(value)), pressed.value];
}

/** The options by group, in the order in which each group first occurs. */
export function grouped(options: readonly MultiOption[]): [group: string, MultiOption[]][] {
  const groups = new Map<string, MultiOption[]>();
  for (const option of options) {
    const group = option.group ?? "";
    const known = groups.get(group);
    if (known) known.push(option);
    else groups.set(group, [option]);
  }
  return [...groups];
}
