import type { Mode } from "./records";

/** What a stroke on a part does: paint it to have supports, to have none, or wipe either. */
export type Tool = "add" | "remove" | "erase";

/** The triangles of a part painted to have supports, and those to have none. */
export interface Painting<Triangles = Set<number>> {
  added: Triangles;
  removed: Triangles;
}

export const isTool = (mode: Mode): mode is Tool =>
  mode === "add" || mode === "remove" || mode === "erase";

/** Of the triangles reached, those that the tool does something to; `needs` are those that face down. */
export function taken(
  tool: Tool,
  reached: readonly number[],
  needs: ReadonlySet<number>,
  { added, removed }: Painting<ReadonlySet<number>>,
): number[] {
  return reached.filter((triangle) =>
    tool === "erase" ? added.has(triangle) || removed.has(triangle) : needs.has(triangle),
  );
}

/** Paints the triangles reached; no triangle is ever painted both ways. */
export function strike(
  tool: Tool,
  reached: readonly number[],
  needs: ReadonlySet<number>,
  painting: Painting,
): void {
  const { added, removed } = painting;
  for (const triangle of taken(tool, reached, needs, painting)) {
    if (tool === "add") added.add(triangle);
    else added.delete(triangle);
    if (tool === "remove") removed.add(triangle);
    else removed.delete(triangle);
  }
}

export const ordered = (triangles: Iterable<number>): number[] =>
  [...triangles].sort((a, b) => a - b);
