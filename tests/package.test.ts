import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import {
  copyFileSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import type { Page } from "playwright-core";
import { afterAll, expect, test, vi } from "vitest";
import { listen } from "../standins/listen";
import { electron } from "../tools/electron";
import { removeFolder } from "../tools/remove-folder";
import { hasEnded } from "./application";
import { startElectron } from "./launch";
import { connect, pageOf } from "./pages";

/** What comes before the fuses in Electron's program, each of which is a "0" or a "1". */
const FUSES = /dL7pKGdnNz796PbbjQWNKmHXBZaB9tsX..(.{8})/s;

const folder = mkdtempSync(join(tmpdir(), "quarn-package-"));
const data = join(folder, "data");
const image = join(folder, "quarn.AppImage");
const inBuild = (...names: string[]) => join(folder, "out/linux-unpacked", ...names);
const program = inBuild("quarn-desktop");

/** An image is mounted and started; here that is a script around the folder that would be in it. */
const imageOf = (version: string) => `#!/bin/sh
# ${version}
exec "${program}" --no-sandbox --remote-debugging-port=0 "--user-data-dir=${data}" "$@"
`;

/** Where the next version lies, as the installers' maker puts it there. */
const next = Buffer.from(imageOf("9.9.9"));
const sha512 = createHash("sha512").update(next).digest("base64");
const feed = createServer(({ url = "" }, response) => {
  const file = { url: "quarn-9.9.9.AppImage", sha512, size: next.length };
  if (url.startsWith("/latest-linux.yml")) {
    response.end(JSON.stringify({ version: "9.9.9", files: [file], path: file.url, sha512 }));
  } else if (url.startsWith(`/${file.url}`)) {
    response.end(next);
  } else {
    response.writeHead(404).end();
  }
});

/** The running application holds its data folder by a link that names its process. */
const holder = () => Number(readlinkSync(join(data, "SingletonLock")).split("-").at(-1));
const isHeld = () =>
  lstatSync(join(data, "SingletonLock"), { throwIfNoEntry: false }) !== undefined;

afterAll(async () => {
  if (isHeld()) process.kill(holder(), "SIGKILL");
  feed.close();
  await removeFolder(folder);
});

const start = (...args: string[]) =>
  startElectron(program, data, args, {
    folder,
    env: {
      ...{ HOME: folder, XDG_CONFIG_HOME: "", XDG_DATA_HOME: "", QUARN_SIMULATION_SEED: "demo" },
      ...{ APPIMAGE: image, APPDIR: inBuild() },
    },
  });

/** The main window's page, once it shows a printer. */
async function shown(): Promise<Page> {
  const page = await pageOf(await connect(data), "window");
  await page.getByRole("article", { name: "Alder" }).waitFor();
  return page;
}

test.runIf(process.platform === "linux")(
  "what people install has all that it needs, is there once, and is replaced by its update",
  async () => {
    const updates = `http://127.0.0.1:${await listen(feed)}`;
    await promisify(execFile)("npm", [
      ...["run", "package", "--", "--folder", "--electron", dirname(electron())],
      ...["--out", join(folder, "out"), "--updates", updates],
      ...["--account", "https://account.example"],
    ]);
    // It may run as Node, for the server program that simulates, and take neither options nor a debugger.
    // A page that is a file may do no more than in a browser.
    expect(FUSES.exec(readFileSync(program, "latin1"))?.[1]).toMatch(/^110001.0/);
    writeFileSync(join(folder, "node"), "#!/bin/sh\nexit 127", { mode: 0o755 });
    const env = { PATH: `${folder}:${process.env.PATH}` };
    const { stdout } = await promisify(execFile)(inBuild("resources/bin/quarn"), { env });
    expect(stdout).toContain("quarn printers");
    const licenses = readFileSync(inBuild("resources/licenses.txt"), "utf8");
    for (const name of ["three", "svelte", "@connectrpc/connect-node", "electron-updater"])
      expect(licenses).toMatch(new RegExp(`^${name} [\\d.]+: .+\\n\\n.*(Copyright|License)`, "m"));
    const entry = readFileSync(join(folder, "out/quarn.desktop"), "utf8");
    expect(entry).toMatch(/^Exec=.* --ozone-platform=x11 %U$/m);
    expect(entry).toMatch(/^MimeType=model\/stl;.*x-scheme-handler\/quarn;$/m);

    mkdirSync(data);
    writeFileSync(join(data, "config.json"), "{}\n", { mode: 0o600 });
    writeFileSync(image, imageOf("0.9.35"), { mode: 0o755 });
    // The folder is a package's, which would leave its update to the system.
    rmSync(inBuild("resources/package-type"));
    const installed = await start();
    const page = await shown();
    const found = await page.evaluate(async () => ({
      engine: (await window.quarn.engine()).byteLength > 0,
      account: await window.quarn.accountServer(),
    }));
    expect(found).toEqual({ engine: true, account: "https://account.example" });

    writeFileSync(join(folder, "box.stl"), "solid box\nendsolid box\n");
    const [code] = await once(await start("box.stl"), "exit");
    expect(code).toBe(0);
    await page.getByRole("tab", { name: "box.stl", selected: true }).waitFor();

    await page.evaluate(() => window.quarn.checkForUpdates());
    await vi.waitFor(async () =>
      expect(await page.evaluate(() => window.quarn.updates())).toMatchObject({ ready: "9.9.9" }),
    );
    rmSync(join(data, "DevToolsActivePort"));
    const ended = once(installed, "exit");
    page.evaluate(() => window.quarn.updateQuarn()).catch(() => {});
    await ended;
    const updated = await shown();
    expect(readFileSync(image, "utf8")).toBe(String(next));

    // A package that is installed by hand puts other files in the place of those that run.
    const files = inBuild("resources/app.asar");
    copyFileSync(files, `${files}.new`);
    renameSync(`${files}.new`, files);
    const before = holder();
    rmSync(join(data, "DevToolsActivePort"));
    updated.reload().catch(() => {});
    const again = await shown();
    const last = holder();
    expect(last).not.toBe(before);

    again.evaluate(() => window.quarn.quit()).catch(() => {});
    await hasEnded(last);
  },
);
