/** The object that a JSON text holds, whoever wrote it; nothing when it holds none. */
export function objectIn(text: string): Record<string, unknown> | undefined {
  try {
    const found: unknown = JSON.parse(text);
    if (typeof found === "object" && found !== null && !Array.isArray(found)) {
      return found as Record<string, unknown>;
    }
  } catch {
    // Then it holds none.
  }
  return undefined;
}

/** A member that should be a text; empty when it is anything else. */
export const textOf = (member: unknown): string => (typeof member === "string" ? member : "");

/** The way the application's own JSON files are written. */
export const jsonText = (value: unknown) => `${JSON.stringify(value, null, 2)}\n`;
