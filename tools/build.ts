import { build } from "./targets";

/** `npm run build`: everything anew; `npm run build -- pages shell`: only these. */
const names = process.argv.slice(2);
await build(names.length ? names : undefined, true);
