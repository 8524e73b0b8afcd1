import { copyFileSync, existsSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import { USUAL } from "../shell/build-settings";
import { install } from "./install.mjs";
import { installerOf } from "./installer";
import { licensesOf } from "./licenses";
import { openWith } from "./open-with";
import { build, program } from "./targets";

/**
 * `npm run package` makes what people install on this kind of system, in build/installers:
 *   --quarn FILE      the server program, instead of the one that simulates
 *   --engine FILE     the layout engine
 *   --updates URL, --account URL, --analytics URL, --analytics-key KEY
 *                     the services that this build uses; what is made here, put at the first, is
 *                     the update of those who have an earlier version
 *   --electron FOLDER Electron's program, instead of the one that is fetched
 *   --out FOLDER      where to put everything
 *   --folder          only the folder that would be installed, which needs nothing from the network
 */
const { values } = parseArgs({
  options: {
    quarn: { type: "string" },
    engine: { type: "string" },
    updates: { type: "string", default: USUAL.updates },
    account: { type: "string", default: USUAL.account },
    analytics: { type: "string", default: USUAL.analytics },
    "analytics-key": { type: "string", default: USUAL.analyticsKey },
    electron: { type: "string" },
    out: { type: "string", default: "build/installers" },
    folder: { type: "boolean", default: false },
  },
});
for (const name of ["quarn", "engine", "electron"] as const) {
  const path = values[name];
  if (path && !existsSync(path)) throw new Error(`--${name} names nothing that is there: ${path}`);
}

install("tools/builder", "what makes installers");
await build([
  "pages",
  "shell",
  ...(values.quarn ? [] : ["quarn"]),
  ...(values.engine ? [] : ["engine"]),
]);
// Of the packages only this one is needed at run time; in one file it loads sooner.
const updater = "build/updater";
await program("electron-updater", join(updater, "index.js"), ["electron"]);
writeFileSync(join(updater, "package.json"), '{ "type": "commonjs" }\n');
const licenses = "build/licenses.txt";
writeFileSync(
  licenses,
  licensesOf([
    ...["pages", "shell-main", "electron-updater"],
    ...(values.quarn ? [] : ["quarn-main"]),
  ]),
);
const ownSteps = "build/installer.nsh";
writeFileSync(ownSteps, openWith());

const { updates, account, analytics, "analytics-key": analyticsKey, quarn, engine } = values;
const out = resolve(values.out);
const config = installerOf({
  services: { updates, account, analytics, analyticsKey },
  ...{ quarn, engine, updater, openWith: ownSteps, licenses, out, electron: values.electron },
});

const builder = createRequire(resolve("tools/builder/package.json"))("electron-builder") as {
  build(options: object): Promise<string[]>;
  Platform: { current(): { createTarget(type?: string): unknown } };
};
const system = builder.Platform.current();
const onlyFolder =
  process.platform === "linux"
    ? {
        // As for a package, up to the moment when it would be packed.
        targets: system.createTarget("deb"),
        effectiveOptionComputed([, menuEntry]: [unknown, string]) {
          copyFileSync(menuEntry, join(out, "quarn.desktop"));
          return true;
        },
      }
    : { targets: system.createTarget("dir") };
try {
  const choice = values.folder ? onlyFolder : {};
  const made = await builder.build({ config, publish: "never", ...choice });
  console.log((values.folder ? [out] : made).join("\n"));
  if (!quarn)
    console.error("Its printers are simulated: --quarn FILE ships a server program that prints.");
} catch (error) {
  const { message, code } = Object(error);
  const offline = /^E[A-Z_]+$/.test(code ?? "") && /getaddrinfo|connect/.test(message);
  if (!offline) throw error;
  throw new Error(
    `What Electron's program comes from cannot be reached: ${message}. It can be named with --electron FOLDER.`,
  );
}
