/*
 * Follows the static imports of a starting module through the sources and checks that a heavy
 * package is not among them.
 */
import { existsSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";

/**
 * Type imports load no code and are passed over, as is import(), which loads later. An import may
 * span several lines.
 */
const IMPORTED = /^\s*(?:import|export)\s(?!type\s)[^"]*"([^"]+)";$/gm;

/** The modules and packages whose code is loaded together with a module's. */
function loadedWith(path: string, loaded = new Set<string>()): Set<string> {
  loaded.add(path);
  // A package's name matches no file here, so it stays in the set without being followed.
  const file = [path, `${path}.ts`, `${path}/index.ts`].find(
    (one) => /\.\w+$/.test(one) && existsSync(one),
  );
  if (!file) return loaded;
  for (const [, name = ""] of readFileSync(file, "utf8").matchAll(IMPORTED)) {
    const next = name.startsWith(".") ? join(dirname(file), name) : name;
    if (!loaded.has(next)) loadedWith(next, loaded);
  }
  return loaded;
}

test.each([
  ["the window", "what draws in 3D", "pages/window/Window.svelte", "three"],
  ["the shell", "the protocol", "shell/main.ts", "@connectrpc/connect"],
  ["the shell", "what unpacks archives", "shell/main.ts", "fflate"],
])("%s starts without the code of %s", (_who, _what, start, absent) => {
  const loaded = loadedWith(start);
  // Guards against a pattern that finds nothing, with which the absence below would hold for no
  // reason.
  expect(loaded.size).toBeGreaterThan(50);
  expect(loaded).not.toContain(absent);
});
