import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";

/** The package of Debian and its like that holds a library; GTK brings all others along. */
const PACKAGES: [RegExp, string][] = [
  [/^lib(nss|nspr|smime)/, "libnss3"],
  [/^libasound/, "libasound2"],
  [/^libgbm/, "libgbm1"],
  [/./, "libgtk-3-0"],
];

const isThere = (command: string) => spawnSync("which", [command]).status === 0;

/** The packages that a program lacks here, and the screen in memory where it needs one. */
function missing(program: string, onScreenInMemory: boolean): string[] {
  const { stdout } = spawnSync("ldd", [program], { encoding: "utf8" });
  const libraries = [...(stdout ?? "").matchAll(/(\S+) => not found/g)].map(
    ([, name = ""]) => name,
  );
  const names = libraries.map((library) => PACKAGES.find(([one]) => one.test(library))?.[1] ?? "");
  if (onScreenInMemory && !isThere("Xvfb")) names.push("xvfb");
  return [...new Set(names)];
}

const apt = (...args: string[]) =>
  spawnSync("apt-get", ["-qq", ...args], {
    stdio: ["ignore", "ignore", 2],
    env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" },
  });

/** Newer systems have some under another name, for their longer clock. */
const nameHere = (name: string) =>
  spawnSync("apt-cache", ["show", `${name}t64`]).status === 0 ? `${name}t64` : name;

/** Installs what Electron's program needs of the system, where that can be done, or says what it is. */
export function provideFor(program: string, onScreenInMemory: boolean): void {
  if (process.platform !== "linux") return;
  const lacks = () => missing(program, onScreenInMemory);
  const names = lacks();
  if (!names.length) return;
  const hasApt = existsSync("/etc/debian_version");
  if (hasApt && process.getuid?.() === 0) {
    console.error(`Installing ${names.join(", ")} from the system's packages (once)…`);
    apt("update");
    apt("install", "-y", "--no-install-recommends", "fonts-inter", ...names.map(nameHere));
    if (!lacks().length) return;
  }
  throw new Error(
    hasApt
      ? `quarn needs more of this system. Install it with: sudo apt-get install ${lacks().map(nameHere).join(" ")}`
      : `quarn needs more of this system, which Debian has in these packages: ${lacks().join(", ")}`,
  );
}
