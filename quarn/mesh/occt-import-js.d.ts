/**
 * Types the loaded module as never, which is assignable to whatever type a caller declares.
 */
declare module "occt-import-js" {
  const load: (options: { print: (line: string) => void }) => Promise<never>;
  export default load;
}
