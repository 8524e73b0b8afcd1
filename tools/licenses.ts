import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import type { Plugin } from "rolldown";

const NOTES = resolve("build/packages");

/** The name of the part that is built from a program's first file. */
export const partOf = (input: string) => input.replace(/\.ts$/, "").replaceAll("/", "-");

/** Notes with each build what has come into a part from packages, so that their licences ship with it. */
export function notePackages(part: string): Plugin {
  const modules = new Set<string>();
  return {
    name: "note-packages",
    generateBundle(_options, bundle) {
      for (const made of Object.values(bundle)) {
        const ids = made.type === "chunk" ? made.moduleIds : [];
        for (const id of ids)
          if (/^[^\0].*node_modules/.test(id)) modules.add(id.split("?")[0] ?? "");
      }
      mkdirSync(NOTES, { recursive: true });
      writeFileSync(join(NOTES, part), [...modules].join("\n"));
    },
  };
}

/** A package's folder. */
const FOLDER = /^.*node_modules[\\/](@[^\\/]+[\\/])?[^\\/]+/;

/** Whose drawings are in `pages/kit/icons.ts`. */
const DRAWINGS = resolve("node_modules/lucide-static/package.json");

/** Where to read the text of a licence that a package only names. */
const TEXTS: Record<string, string> = {
  MIT: "node_modules/three/LICENSE",
  "Apache-2.0": "node_modules/typescript/LICENSE.txt",
};

/** The licences of all that parts have taken from packages. */
export function licensesOf(parts: string[]): string {
  const packages = new Map<string, string[]>();
  const notes = parts.map((part) => readFileSync(join(NOTES, part), "utf8"));
  for (const file of [DRAWINGS, ...notes.join("\n").split("\n")]) {
    const [folder] = FOLDER.exec(file) ?? [];
    if (folder) packages.set(folder, [...(packages.get(folder) ?? []), file]);
  }
  const texts = [...packages].map(([folder, files]) => {
    const about = JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));
    const text = ownText(folder) || [...notices(files), usualText(about)].join("\n\n");
    return `${about.name} ${about.version}: ${about.license}\n\n${text}`;
  });
  return `${texts.sort().join(`\n\n${"-".repeat(80)}\n\n`)}\n`;
}

function ownText(folder: string): string {
  const files = readdirSync(folder).filter((name) => /^(licen[cs]e|notice)/i.test(name));
  return files.map((name) => readFileSync(join(folder, name), "utf8").trim()).join("\n\n");
}

/** What stands at the beginning of its files about who has made them. */
function notices(files: string[]): Set<string> {
  const first = files.map((file) => /^(\/\/.*\n)+/.exec(readFileSync(file, "utf8"))?.[0] ?? "");
  const said = first.filter((text) => /copyright/i.test(text));
  return new Set(said.map((text) => text.replace(/^\/\/ ?/gm, "").trim()));
}

function usualText({ name, license, author }: Record<string, string>): string {
  const known = Object.keys(TEXTS).find((one) => license?.includes(one));
  if (!known) throw new Error(`${name} ships without the text of its licence, ${license}.`);
  const text = readFileSync(TEXTS[known] ?? "", "utf8").trim();
  // Above it stands whose the other package is.
  const begin = text.indexOf("Permission is hereby granted");
  return begin < 0 ? text : `Copyright (c) ${author}\n\n${text.slice(begin)}`;
}
