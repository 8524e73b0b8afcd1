/*
 * Hands a sliced file to the other program with the download, the queue service and Electron all
 * faked, but the file really written to a temporary folder. `desktop` holds what the fakes answer
 * and catches the link that is opened. Tests compare that link and the written file with what
 * `written` expects.
 */
import { createHash } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createRouterTransport } from "@connectrpc/connect";
import { beforeEach, expect, test, vi } from "vitest";
import { QueueService } from "../protocol";
import { handOff } from "./bambu-connect";

const desktop = vi.hoisted(() => ({
  folder: "",
  program: "",
  opened: "",
  // A function, because the body of a `Response` can be read only once.
  answer: () => new Response(),
  name: "",
  sliced: "sliced",
}));
vi.mock("electron", () => ({
  app: { getPath: () => desktop.folder, getApplicationNameForProtocol: () => desktop.program },
  shell: {
    openExternal: async (link: string) => {
      desktop.opened = link;
    },
  },
}));
vi.mock("./forwarding/server-fetch", () => ({ serverFetch: async () => desktop.answer() }));
vi.mock("./forwarding/transport", () => ({
  transport: createRouterTransport(({ service }) =>
    service(QueueService, {
      // The checksum is that of `sliced`, whatever `answer` delivers, so a test can let the two
      // differ.
      handOff: () => ({
        sha256: shaOf(desktop.sliced),
        name: desktop.name,
      }),
    }),
  ),
}));

const shaOf = (text: string) => createHash("sha256").update(text).digest("hex");
/**
 * The folder is named by the first 12 digits of the content's checksum, so equal file names with
 * different content don't meet.
 */
const written = (file: string) =>
  join(desktop.folder, "quarn-bambu-connect", shaOf(desktop.sliced).slice(0, 12), file);

beforeEach(() => {
  // The space in the folder's name shows whether the link encodes the path.
  desktop.folder = mkdtempSync(join(tmpdir(), "quarn connect-"));
  Object.assign(desktop, {
    program: "Bambu Connect",
    opened: "",
    name: "Box & lid (größer)",
    sliced: "sliced",
  });
  return () => rmSync(desktop.folder, { recursive: true });
});

test("Bambu Connect is opened with the sliced file", async () => {
  desktop.answer = () => new Response("sliced");
  expect(await handOff("7")).toBe("");
  // The file name loses "&", the brackets, "ö" and "ß", which leaves two spaces after "Box"; the
  // link still carries the full name.
  const path = written("Box  lid grer.gcode.3mf");
  expect(readFileSync(path, "utf8")).toBe("sliced");
  expect(desktop.opened).toBe(
    `bambu-connect://import-file?path=${encodeURIComponent(path)}&name=Box%20%26%20lid%20%28gr%C3%B6%C3%9Fer%29&version=1.0.0`,
  );
});

test("a sliced file ends as one once, and has a name that disks take", async () => {
  // An ending that is there is not doubled; 320 characters are cut to 120 before the ending; and
  // "öß", of which nothing remains, becomes "Print".
  for (const [name, file] of [
    ["Lid.gcode.3mf", "Lid.gcode.3mf"],
    ["Lid ".repeat(80), `${"Lid ".repeat(30)}.gcode.3mf`],
    ["größer".replace(/[a-z]/g, ""), "Print.gcode.3mf"],
  ] as const) {
    desktop.name = name;
    desktop.answer = () => new Response("sliced");
    expect(await handOff("7")).toBe("");
    expect(readFileSync(written(file), "utf8")).toBe("sliced");
  }
});

test("each print stays where its link leads, whatever the next is called", async () => {
  const paths: string[] = [];
  for (const [name, sliced] of [
    ["Полка", "a shelf"],
    ["架子", "a rack"],
  ] as const) {
    Object.assign(desktop, { name, sliced, answer: () => new Response(sliced) });
    expect(await handOff("7")).toBe("");
    paths.push(new URL(desktop.opened).searchParams.get("path") ?? "");
  }
  // Read only after both hand-offs, so the second would be caught if it replaced or removed the
  // first file.
  expect(paths.map((path) => readFileSync(path, "utf8"))).toEqual(["a shelf", "a rack"]);
});

test("a hand-off that fails says why and opens nothing", async () => {
  // Four letters of "sliced" give another checksum than the announced one.
  desktop.answer = () => new Response("slic");
  expect(await handOff("7")).toBe("the file did not arrive whole");
  desktop.answer = () => new Response("", { status: 503 });
  expect(await handOff("7")).toBe("The sliced file could not be fetched (503).");
  // Electron gives an empty name when no program is registered for the link's protocol.
  desktop.program = "";
  expect(await handOff("7")).toBe("Bambu Connect is not installed on this computer.");
  expect(desktop.opened).toBe("");
});
