import { createHash } from "node:crypto";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { rename } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { strToU8, zipSync } from "fflate";
import { beforeEach, expect, test, vi } from "vitest";
import { checkExtension, extensionFolder, isNewer } from "./extension";
import { surroundings } from "./surroundings";

const desk = vi.hoisted(() => ({ folder: "" }));
vi.mock("electron", () => ({
  app: { getPath: (name: string) => `${desk.folder}/${name}`, getAppPath: () => process.cwd() },
}));
vi.mock("node:fs/promises", async (load) => {
  const real = await load<typeof import("node:fs/promises")>();
  return { ...real, rename: vi.fn(real.rename) };
});

/** The files of the download site. */
let site: Record<string, Uint8Array>;

function publish(version: string, { inside = version, more = {}, ...feed }: Publication = {}) {
  const manifest = strToU8(JSON.stringify({ version: inside }));
  const archive = zipSync({ "manifest.json": manifest, "icons/": new Uint8Array(), ...more });
  const sha256 = createHash("sha256").update(archive).digest("hex");
  const told = { version, file: "quarn.zip", sha256, ...feed };
  site = { "extension.json": strToU8(JSON.stringify(told)), "quarn.zip": archive };
}

interface Publication {
  inside?: string;
  more?: Record<string, Uint8Array>;
  file?: string;
  sha256?: string;
}

beforeEach(() => {
  desk.folder = mkdtempSync(join(tmpdir(), "quarn-extension-"));
  Object.assign(surroundings, { packaged: true, platform: "linux" });
  vi.stubGlobal("fetch", async (address: string) => {
    const file = site[address.split("/").at(-1) ?? ""];
    return new Response(file as Uint8Array<ArrayBuffer> | undefined, { status: file ? 200 : 404 });
  });
  return () => rmSync(desk.folder, { recursive: true });
});

test("the newest extension is kept, and the browsers there are told of it", async () => {
  const browser = join(desk.folder, "home/.config/chromium");
  mkdirSync(browser, { recursive: true });
  mkdirSync(join(desk.folder, "userData"));
  writeFileSync(
    join(desk.folder, "userData/browser-extension-seen.json"),
    '{"Chrome":{"version":"1.2","at":5},"Brave":{"at":7}}',
  );
  publish("1.2.10", { more: { "icons/quarn.svg": strToU8("<svg/>") } });
  expect(await checkExtension()).toMatchObject({
    supported: true,
    kept: "1.2.10",
    latest: "1.2.10",
    error: "",
    browsers: ["Chromium"],
    seen: [
      { browser: "Brave", version: "", at: 7 },
      { browser: "Chrome", version: "1.2", at: 5 },
    ],
  });
  expect(readFileSync(join(extensionFolder(), "icons/quarn.svg"), "utf8")).toBe("<svg/>");
  const [name = ""] = readdirSync(join(browser, "NativeMessagingHosts"));
  const file = join(browser, "NativeMessagingHosts", name);
  const manifest = JSON.parse(readFileSync(file, "utf8"));
  expect(manifest).toMatchObject({ path: resolve("resources/bin/quarn"), type: "stdio" });
  expect(name).toBe(`${manifest.name}.json`);

  const { ino } = statSync(file);
  publish("1.2.9");
  expect(await checkExtension()).toMatchObject({ kept: "1.2.10", browsers: ["Chromium"] });
  expect(statSync(file).ino).toBe(ino);
});

test("what is not the announced extension never takes the place of the kept one", async () => {
  publish("1.0");
  await checkExtension();
  const cases: [Publication, string][] = [
    [{ file: "../quarn.zip" }, "the extension feed does not read"],
    [{ file: "quarn.exe" }, "the extension feed does not read"],
    [{ sha256: "A".repeat(64) }, "the extension feed does not read"],
    [{ file: "lost.zip" }, "the download site answered 404 for lost.zip"],
    [{ sha256: "a".repeat(64) }, "quarn.zip is not the file the feed names"],
    [{ inside: "1.5" }, "the extension 2.0 unpacked as something else"],
    [{ more: { "../escaped": strToU8("x") } }, "../escaped lies outside the extension"],
  ];
  for (const [publication, error] of cases) {
    publish("2.0", publication);
    expect(await checkExtension()).toMatchObject({ kept: "1.0", error });
  }
  expect(existsSync(join(desk.folder, "userData/escaped"))).toBe(false);

  publish("2.0");
  const { rename: real } =
    await vi.importActual<typeof import("node:fs/promises")>("node:fs/promises");
  vi.mocked(rename).mockImplementationOnce(real).mockRejectedValueOnce(new Error("in use"));
  expect(await checkExtension()).toMatchObject({ kept: "1.0", error: "in use" });
  expect(readFileSync(join(extensionFolder(), "manifest.json"), "utf8")).toContain("1.0");
  expect(await checkExtension()).toMatchObject({ kept: "2.0", error: "" });
});

test("versions are compared by their numbers", () => {
  const newer = ["1.3", "1.2.10.1", "2"].map((version) => isNewer(version, "1.2.10"));
  const older = ["1.2.9", "1.2.10", "1.2.10.0", "1.2.x"].map((version) =>
    isNewer(version, "1.2.10"),
  );
  expect([...newer, ...older]).toEqual([true, true, true, false, false, false, false]);
});

test("without an installed build nothing is fetched or registered", async () => {
  surroundings.packaged = false;
  expect(await checkExtension()).toMatchObject({ supported: false, error: "" });
  Object.assign(surroundings, { packaged: true, platform: "win32" });
  expect(await checkExtension()).toMatchObject({ supported: false, error: "" });
  expect(existsSync(extensionFolder())).toBe(false);
});
