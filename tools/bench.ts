/*
 * Runs each chosen bench module in turn and prints what they measured as one table. Electron's
 * program, its system packages and the built targets are seen to first; then each module is
 * bundled into `build/bench`, imported from there, and its default export called. A bench is
 * awaited before the next is bundled, so two never measure at once.
 */
import { readdirSync } from "node:fs";
import { basename, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { type Plugin, rolldown } from "rolldown";
import { compileModule } from "svelte/compiler";
import ts from "typescript";
import { electron } from "./electron";
import { type Figure, table } from "./figure";
import { provideFor } from "./system-packages";
import { build } from "./targets";

/** Reactive modules as the pages run them, not as Svelte's server build would. */
const runes: Plugin = {
  name: "runes",
  transform(code, id) {
    if (!id.endsWith(".svelte.ts")) return null;
    const { outputText } = ts.transpileModule(code, {
      compilerOptions: { target: ts.ScriptTarget.ESNext, verbatimModuleSyntax: true },
    });
    return {
      code: compileModule(outputText, { filename: id, generate: "client" }).js.code,
      moduleType: "js",
    };
  },
};

/** Runs the measurements of bench/, or only those whose names hold one of the given words. */
const wanted = process.argv.slice(2);
const names = readdirSync("bench").filter(
  (name) =>
    name.endsWith(".bench.ts") && (!wanted.length || wanted.some((word) => name.includes(word))),
);
provideFor(electron(), true);
await build();
const figures: Figure[] = [];
for (const name of names) {
  const bundle = await rolldown({
    input: `bench/${name}`,
    platform: "node",
    plugins: [runes],
    // Packages and Node's own modules stay imports, found at run time from `build/bench` upwards;
    // only relative and absolute paths are bundled.
    external: (id) => !id.startsWith(".") && !id.startsWith("/"),
  });
  const file = resolve("build/bench", `${basename(name, ".ts")}.mjs`);
  await bundle.write({ file, format: "esm", codeSplitting: false });
  const { default: measure } = (await import(pathToFileURL(file).href)) as {
    default: () => Promise<Figure[]>;
  };
  // Progress goes to standard error, which leaves standard output to the table.
  console.error(basename(name, ".bench.ts"));
  figures.push(...(await measure()));
}
console.log(table(figures));
process.exit(0);
