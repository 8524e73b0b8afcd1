/**
 * Turns a request's method and path into words for a person and into a key shared by requests of
 * one kind. Both drop the query first and then strip the API version, so neither depends on them.
 * The words come from an ordered table of patterns, the key from replacing ids with stars.
 */
const ID = "[^/]+";
const BRANCH = `^/documents/d/${ID}/[wvm]/${ID}`;

/** The first that fits a path says what is asked for. */
const WORDS: [RegExp, string][] = [
  [/\/shadedviews$/, "A part's picture"],
  [/^\/thumbnails\//, "A picture"],
  [/^\/translations\//, "An export, checked on"],
  [/\/(stl|translations?|export[^/]*)(\/|$)/, "A part, exported to print"],
  [/tessellated/, "Parts' shapes"],
  [/massproperties/, "Parts' sizes"],
  [/boundingboxes/, "A part's size"],
  [/^\/assemblies\/.*\/bom/, "An assembly's parts list"],
  [/^\/assemblies\//, "An assembly"],
  [/^\/(partstudios|elements)\/.*\/configuration/, "A studio's configurations"],
  [/^\/partstudios\//, "A part studio"],
  [/^\/parts\//, "A studio's parts"],
  [new RegExp(`^/documents/d/${ID}/versions/.`), "A version"],
  [new RegExp(`^/documents/d/${ID}/versions`), "A document's versions"],
  [new RegExp(`^/documents/d/${ID}/workspaces`), "A document's branches"],
  [new RegExp(`${BRANCH}/elements`), "A document's tabs"],
  [new RegExp(`${BRANCH}/currentmicroversion`), "Where a branch is now"],
  [/^\/documents\/[0-9a-f]{24}$/, "A document"],
  [/^\/documents\/?$/, "Documents"],
  [/^\/globaltreenodes\//, "A folder"],
  [/^\/users\/sessioninfo/, "Who is signed in"],
];

/**
 * The s flag lets the dot cross line breaks, so the whole query goes.
 */
const withoutQuery = (path: string) => path.replace(/\?.*/s, "");

/** Words for a kind of request. */
export function whatFor(method: string, path: string): string {
  // "/api/v6/parts/d/1/w/2?x=1" becomes "/parts/d/1/w/2", which the patterns anchored at the start
  // need.
  const reduced = withoutQuery(path).replace(/^\/api\/(v\d+\/)?/, "/");
  // Order decides: "/partstudios/d/1/w/2/e/3/stl" is an export, because that entry stands before
  // the one for part studios. A path that fits nothing is shown itself.
  const words = WORDS.find(([pattern]) => pattern.test(reduced))?.[1] ?? reduced;
  return method === "GET" ? words : `${words} (${method})`;
}

/** One text for all requests of a kind, whichever document, version or part they ask about. */
export function endpointOf(method: string, path: string): string {
  const kind = withoutQuery(path)
    .replace(/^\/api\/v\d+\//, "/api/")
    .replace(/\/(d|w|v|m|e|featureid)\/[^/]+/g, "/$1/*");
  return `${method} ${kind}`;
}

export const isPicture = (path: string) =>
  /\/shadedviews$|\/thumbnails(\/|$)/.test(withoutQuery(path));
