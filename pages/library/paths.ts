/** The route of a list of the library or, with an id, of one part. */
export function libraryPath(tab: "beds" | "parts", id = ""): string {
  return `/library/${tab}${id && `/${id}`}`;
}
