/** The record with fields set; one that is given as undefined is taken off it. */
export function having<T extends object>(record: T, fields: Partial<T>): T {
  const result = { ...record, ...fields };
  for (const key of Object.keys(fields) as (keyof T)[])
    if (fields[key] === undefined) delete result[key];
  return result;
}
