import { availableParallelism } from "node:os";
import { svelte } from "@sveltejs/vite-plugin-svelte";
import type { Plugin } from "vite";
import { defineConfig } from "vitest/config";

/** What every page starts with is fetched beside its first script, not once that has asked for it. */
const START = /\/(load|svelte|protocol|page)-[^/]*\.js$|\/(page|window)-[^/]*\.css$/;

const fetchStart: Plugin = {
  name: "fetch-start",
  transformIndexHtml: {
    order: "post",
    handler: (_, { bundle = {} }) =>
      Object.keys(bundle)
        .filter((file) => START.test(file))
        .map((file) => ({
          tag: "link",
          // After the theme, which they build on.
          injectTo: "head" as const,
          attrs: {
            rel: file.endsWith(".js") ? "modulepreload" : "stylesheet",
            crossorigin: true,
            href: `./${file}`,
          },
        })),
  },
};

export default defineConfig({
  root: "pages",
  base: "./",
  plugins: [svelte({ configFile: `${import.meta.dirname}/svelte.config.js` }), fetchStart],
  build: {
    outDir: "../build/pages",
    emptyOutDir: true,
    target: "chrome140",
    modulePreload: false,
    // Divided by who shares them, the modules of the start would come in a hundred files, and that
    // takes longer than to run them; a few are read side by side. The first group that takes a module
    // in keeps it.
    rolldownOptions: {
      output: {
        codeSplitting: {
          groups: [
            { name: "load", test: /preload-helper/ },
            { name: "svelte", test: /node_modules\/svelte\// },
            {
              name: "protocol",
              test: /node_modules\/@(bufbuild|connectrpc)\/|protocol\/(gen|lazily)/,
            },
            { name: "page", test: /window\/(start\.svelte\.ts|panel\/Panel\.svelte)$/ },
            { name: "window", test: /window\/Window\.svelte$/ },
          ],
        },
      },
    },
  },
  worker: { format: "es" },
  // Without the browser condition Svelte's server build is taken, in which effects never run.
  resolve: process.env.VITEST ? { conditions: ["browser"] } : {},
  test: {
    root: ".",
    restoreMocks: true,
    // A failed test of the application is told of before its own hooks close what it saw.
    sequence: { hooks: "list" },
    unstubGlobals: true,
    // With more at once than the computer has whole cores, all of it takes longer.
    maxWorkers: Math.ceil(availableParallelism() * 0.6),
    // Unlike processes, they start quickly and always end with the run.
    pool: "threads",
    // Only what hangs is to fail by the clock, however busy the computer is.
    testTimeout: 180_000,
    hookTimeout: 180_000,
    expect: { poll: { timeout: 30_000 } },
    setupFiles: ["tools/patience.ts"],
    // No test opens anything to the networks of the computer it runs on.
    env: { QUARN_SIMULATION_NETWORK: "" },
    projects: [
      {
        extends: true,
        test: {
          name: "modules",
          sequence: { groupOrder: 1 },
          include: [
            "{bridge,shell,protocol,geometry,rules,engine,pages,quarn,standins,tools}/**/*.test.ts",
          ],
          setupFiles: ["tools/jsdom.ts"],
        },
      },
      {
        extends: true,
        test: {
          name: "application",
          // What drives the browser takes a second to load: once for each worker will do.
          isolate: false,
          // Each is a dozen processes: with more of them at once the whole takes longer.
          maxWorkers: Math.ceil(availableParallelism() / 2),
          sequence: { groupOrder: 0 },
          setupFiles: ["tests/tell-failed.ts"],
          include: ["tests/**/*.test.ts"],
          // Each of its many steps has a limit of its own, which tells more.
          expect: { poll: { timeout: 120_000 } },
          testTimeout: 900_000,
          hookTimeout: 300_000,
        },
      },
    ],
  },
});
