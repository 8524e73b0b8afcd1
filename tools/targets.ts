import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join, resolve } from "node:path";
import { promisify } from "node:util";
import { type OutputOptions, rolldown } from "rolldown";
import { fileOf } from "../engine/program";
import { notePackages, partOf } from "./licenses";

interface Target {
  /** Folders and files whose change calls for a new build. */
  from: string[];
  makes: string;
  build(): Promise<void>;
}

const COMMON = ["package-lock.json", "tools/targets.ts", "bridge", "protocol"];

/** What the simulated quarn takes from packages only when it works on shapes. */
export const SHAPES = ["manifold-3d", "occt-import-js"];

/**
 * Has the simulated quarn begin as a script for the shell, which Node reads as comments: it runs on the
 * application's own program where that is installed, as the person may have no Node. That program lies
 * around it, or in the image that it was copied from, which adds a switch of its own unless it is there.
 */
const HEAD = `#!/bin/sh
":" //; me=$(readlink -f "$0"); here=\${me%/bin/*}
":" //; for program in "$here/../quarn-desktop" "$here/../MacOS/quarn" "$here/image"; do
":" //; [ -x "$program" ] && exec env ELECTRON_RUN_AS_NODE=1 "$program" "$me" "$@" --no-sandbox
":" //; done
":" //; exec node --v8-pool-size=1 "$me" "$@"`;

/** Writes a program for Node; what `external` names is found at run time. */
async function write(input: string, external: string[], output: OutputOptions): Promise<void> {
  const bundle = await rolldown({
    input,
    plugins: [notePackages(partOf(input))],
    platform: "node",
    external: [...external, /^node:/],
    checks: { circularDependency: false },
    transform: { define: { "import.meta.env.DEV": "false" } },
  });
  await bundle.write({ format: "cjs", ...output });
  await bundle.close();
}

/** A program for Node in one file. */
export async function program(
  input: string,
  file: string,
  external: string[],
  output: OutputOptions = {},
): Promise<void> {
  const parts = `${file}.${process.pid}.new`;
  await write(input, external, { file: parts, codeSplitting: false, ...output });
  renameSync(parts, file);
}

/**
 * Has `make` fill a new folder, which then takes the old one's place. An application that runs
 * meanwhile finds the old files or the new ones, never half of them.
 */
async function renewed(folder: string, make: (fresh: string) => Promise<void>): Promise<void> {
  const fresh = resolve(`${folder}-${process.pid}`);
  await make(fresh);
  const old = `${fresh}.old`;
  if (existsSync(folder)) renameSync(folder, old);
  renameSync(fresh, folder);
  rmSync(old, { recursive: true, force: true });
}

const TARGETS: Record<string, Target> = {
  pages: {
    from: ["pages", "engine", "geometry", "rules", "vite.config.ts", "svelte.config.js"],
    makes: "build/pages/index.html",
    async build() {
      const { build } = await import("vite");
      // Set to anything else, it would have Svelte build slower pages that check themselves. What
      // is started after the build gets its own value again.
      const { NODE_ENV } = process.env;
      process.env.NODE_ENV = "production";
      try {
        await renewed("build/pages", async (outDir) => {
          const packages = notePackages("pages");
          await build({
            configFile: "vite.config.ts",
            logLevel: "error",
            build: { outDir, emptyOutDir: true },
            plugins: [packages],
            worker: { plugins: () => [packages] },
          });
        });
      } finally {
        if (NODE_ENV === undefined) delete process.env.NODE_ENV;
        else process.env.NODE_ENV = NODE_ENV;
      }
    },
  },
  shell: {
    from: ["shell"],
    makes: "build/shell/main.cjs",
    build: () =>
      renewed("build/shell", async (dir) => {
        // What the shell loads later stays out of the file that every start reads.
        const later = { dir, entryFileNames: "[name].cjs", chunkFileNames: "[name]-[hash].cjs" };
        await write("shell/main.ts", ["electron", "electron-updater"], later);
        await program("shell/preload.ts", join(dir, "preload.cjs"), ["electron"]);
      }),
  },
  desktop: {
    from: ["quarn", "standins", "shell/surroundings.ts"],
    makes: "build/desktop/main.cjs",
    build: () => program("standins/desktop/main.ts", "build/desktop/main.cjs", ["electron"]),
  },
  account: {
    from: ["quarn", "standins"],
    makes: "build/account/main.cjs",
    async build() {
      await program("standins/account/main.ts", "build/account/main.cjs", SHAPES);
      // What its demonstration shows is drawn with the quarn.
      rmSync("build/account/drawn", { force: true });
      symlinkSync("../../resources/bin/drawn", "build/account/drawn", "junction");
    },
  },
  engine: {
    from: ["engine", "geometry", "rules"],
    makes: "resources/engine/engine.wasm",
    async build() {
      const parts = `resources/engine/engine-${process.pid}.new`;
      writeFileSync(parts, await engineFile());
      renameSync(parts, "resources/engine/engine.wasm");
    },
  },
  quarn: {
    from: ["quarn", "engine", "geometry", "rules"],
    makes: "resources/bin/quarn",
    async build() {
      mkdirSync("resources/bin", { recursive: true });
      await program("quarn/main.ts", "resources/bin/quarn", SHAPES, {
        postBanner: HEAD,
      });
      chmodSync("resources/bin/quarn", 0o755);
      // The file has no ending that would tell Node its kind.
      writeFileSync("resources/bin/package.json", '{ "type": "commonjs" }\n');
      await promisify(execFile)(process.execPath, ["resources/bin/quarn", "draw"]);
    },
  },
};

/** The layout engine's program, in the kind of file that a compiled one would have. */
async function engineFile(): Promise<Uint8Array> {
  const bundle = await rolldown({ input: "engine/main.ts", platform: "browser" });
  const { output } = await bundle.generate({ format: "iife", minify: true });
  await bundle.close();
  return fileOf(output[0].code);
}

/** Tells one state of the sources from another by names, sizes and times, without reading them. */
function fingerprint(paths: string[]): string {
  const hash = createHash("sha256");
  const visit = (path: string) => {
    const stat = statSync(path, { throwIfNoEntry: false });
    if (stat?.isDirectory()) for (const name of readdirSync(path).sort()) visit(join(path, name));
    else if (stat && !path.endsWith(".test.ts"))
      hash.update(`${path}|${stat.size}|${stat.mtimeMs}\n`);
  };
  for (const path of paths) visit(path);
  return hash.digest("hex");
}

/** Builds what has changed since it was last built, or everything that is named. */
export async function build(names = Object.keys(TARGETS), always = false): Promise<void> {
  await Promise.all(
    names.map(async (name) => {
      const target = TARGETS[name];
      if (!target) throw new Error(`There is nothing named "${name}" to build.`);
      const stamp = `build/stamps/${name}`;
      const now = fingerprint([...COMMON, ...target.from]);
      const before = existsSync(stamp) ? readFileSync(stamp, "utf8") : "";
      if (!always && before === now && existsSync(target.makes)) return;
      mkdirSync(dirname(target.makes), { recursive: true });
      rmSync(stamp, { force: true });
      await target.build();
      mkdirSync("build/stamps", { recursive: true });
      writeFileSync(stamp, now);
    }),
  );
}
