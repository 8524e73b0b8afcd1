import { resolve } from "node:path";
import { MIME_TYPES } from "../bridge/file-names";
import { APP_ID, type BuildSettings } from "../shell/build-settings";
import { isNodeScript } from "../shell/server/node-script";
import { ON_X11 } from "../shell/x11";
import { OPENED } from "./open-with";
import { SHAPES } from "./targets";

interface Parts {
  services: BuildSettings;
  /** The server program and the layout engine; none: those in resources/. */
  quarn?: string;
  engine?: string;
  /** The folder with electron-updater. */
  updater: string;
  /** The file with the licences of others' work in it. */
  licenses: string;
  /** The file with what Windows' installer does beside the usual. */
  openWith: string;
  /** The folder with Electron's program; none: it is fetched. */
  electron?: string;
  out: string;
}

/** The server program that simulates takes some packages along. */
const SIMULATION = [
  { from: "resources/bin", to: "bin" },
  ...SHAPES.map((name) => ({
    from: `node_modules/${name}`,
    to: `bin/node_modules/${name}`,
    filter: ["package.json", "LICENSE*", "*.{js,wasm}", "dist"],
  })),
];

/** For a Mac: the application offers itself, and leaves what opens such files already. */
const FILES = OPENED.map((ext) => ({
  ext,
  name: `${ext.toUpperCase()} file`,
  role: "Viewer",
  rank: "Alternate",
}));

/** How electron-builder makes what people install. */
export function installerOf({
  services,
  quarn,
  engine,
  updater,
  licenses,
  openWith,
  electron,
  out,
}: Parts): object {
  const ending = quarn?.endsWith(".exe") ? ".exe" : "";
  return {
    appId: APP_ID,
    directories: { output: out },
    electronDist: electron && resolve(electron),
    // All packages are in these already.
    files: ["build/pages", "build/shell", { from: updater, to: "node_modules/electron-updater" }],
    beforeBuild: async () => false,
    extraMetadata: { services },
    extraResources: [
      { from: "resources/tray", to: "tray" },
      { from: "resources/icon.png", to: "icon.png" },
      { from: licenses, to: "licenses.txt" },
      { from: engine ?? "resources/engine/engine.wasm", to: "engine/engine.wasm" },
      ...(quarn ? [{ from: resolve(quarn), to: `bin/quarn${ending}` }] : SIMULATION),
    ],
    icon: "resources/icon.png",
    publish: { provider: "generic", url: services.updates },
    electronFuses: {
      // A server program that is written for Node runs on the application's own.
      runAsNode: isNodeScript(quarn ?? "resources/bin/quarn"),
      enableNodeOptionsEnvironmentVariable: false,
      enableNodeCliInspectArguments: false,
      enableCookieEncryption: true,
      // Linux programs have no place for the sum that it compares with.
      enableEmbeddedAsarIntegrityValidation: process.platform !== "linux",
      onlyLoadAppFromAsar: true,
      grantFileProtocolExtraPrivileges: false,
      resetAdHocDarwinSignature: process.platform === "darwin",
    },
    protocols: [{ name: "quarn", schemes: ["quarn"] }],
    mac: {
      target: ["dmg", "zip"],
      category: "public.app-category.graphics-design",
      fileAssociations: FILES,
      extendInfo: {
        NSLocalNetworkUsageDescription: "quarn reaches your printers and other quarns.",
      },
    },
    win: { target: ["nsis"] },
    nsis: { include: resolve(openWith) },
    linux: {
      target: ["AppImage", "deb"],
      category: "Graphics",
      maintainer: "quarn <quarn@mirelo.example>",
      syncDesktopName: true,
      executableArgs: [ON_X11],
      mimeTypes: Object.values(MIME_TYPES),
    },
    // Newer systems lack what images were mounted with before.
    toolsets: { appimage: "1.0.3" },
  };
}
