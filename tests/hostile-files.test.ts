/*
 * Starts the server program on a new data folder and sends it files that would cost enormous time
 * or memory to read in full. Each file is first uploaded under its hash and then brought in by
 * name and hash. While it is being read, other calls have to be answered, and the reading has to
 * end with a reason. An ordinary file afterwards shows that the server still works.
 */
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { strToU8, unzipSync, zipSync } from "fflate";
import { expect, onTestFinished, test } from "vitest";
import { copiesAlone, projectOfCopies } from "../quarn/mesh/test-project";

/** The server program by itself. */
async function startServer() {
  const data = mkdtempSync(join(tmpdir(), "quarn-hostile-"));
  const child = spawn(process.execPath, ["resources/bin/quarn", "host", "-data", data], {
    stdio: ["pipe", "pipe", "inherit"],
    env: { ...process.env, QUARN_SIMULATION_SPEED: "1000" },
  });
  onTestFinished(async () => {
    // The end of its input is what tells the server to stop. The folder is removed after that, as
    // the server works in it.
    child.stdin.end();
    // A process that has already exited sends no second exit event, and waiting for one would
    // never end.
    if (child.exitCode === null) await once(child, "exit");
    rmSync(data, { recursive: true, force: true });
  });
  // The first line that the server prints is JSON with its address. Nothing can be called before
  // it has come.
  const [line] = await once(createInterface({ input: child.stdout }), "line");
  const { server } = JSON.parse(line);
  const headers = { Authorization: `Bearer ${readFileSync(join(data, "app.token"), "utf8")}` };
  const call = async (method: string, request: object) => {
    const answer = await fetch(`${server}/quarn.v1.${method}`, {
      method: "POST",
      headers: { ...headers, "Content-Type": "application/json" },
      body: JSON.stringify(request),
    });
    // The status is not looked at: a refused call also answers in JSON, with its reason in
    // message.
    return (await answer.json()) as { message?: string; parts?: object[] };
  };
  const send = async (name: string, bytes: Uint8Array) => {
    // The hash names the upload and is later how the file is referred to, so it has to be taken
    // from the very bytes that are sent.
    const sha256 = createHash("sha256").update(bytes).digest("hex");
    await fetch(`${server}/blobs/${sha256}`, { method: "PUT", headers, body: Buffer.from(bytes) });
    return { name, sha256 };
  };
  const bring = (file: object) => call("LibraryService/BringParts", { parts: [{ file }] });
  return { data, call, send, bring };
}

/** One object that holds the one before it twenty times over, and so on. */
const nested = `<model><resources><object id="0"><mesh><vertices><vertex x="0" y="0" z="0"/><vertex x="9" y="0" z="0"/><vertex x="0" y="9" z="0"/></vertices><triangles><triangle v1="0" v2="1" v3="2"/></triangles></mesh></object>${Array.from({ length: 12 }, (_, i) => `<object id="${i + 1}"><components>${`<component objectid="${i}"/>`.repeat(20)}</components></object>`).join("")}</resources><build><item objectid="12"/></build></model>`;

/**
 * A few lines that announce 475,000,000 points with no data behind them. At three points to a
 * triangle that is more than 158 million triangles.
 */
const vast = {
  asset: { version: "2.0" },
  scenes: [{ nodes: [0] }],
  scene: 0,
  nodes: [{ mesh: 0 }],
  meshes: [{ primitives: [{ attributes: { POSITION: 0 } }] }],
  accessors: [{ componentType: 5126, count: 475_000_000, type: "VEC3" }],
};

test("a file made to do harm holds up nobody, and what is read next is read", async () => {
  const { data, call, send, bring } = await startServer();
  // The first file is small too, but its twelve levels of twenty multiply one triangle to 20^12,
  // about 4 × 10^15. The last keeps a good project's other entries and replaces its settings with
  // 20 million open brackets.
  const files: [name: string, bytes: Uint8Array, why: string][] = [
    ["nested.3mf", zipSync({ "3D/a.model": strToU8(nested) }), "too many triangles"],
    ["vast.gltf", strToU8(JSON.stringify(vast)), "too many triangles"],
    // Read as JSON, it takes all memory there is.
    [
      "brackets.3mf",
      zipSync({
        ...unzipSync(projectOfCopies()),
        "Metadata/project_settings.config": strToU8("[".repeat(20_000_000)),
      }),
      "more time or memory",
    ],
  ];
  for (const [name, bytes, why] of files) {
    let isRead = false;
    const file = await send(name, bytes);
    // The reading is started but not awaited, and the flag turns true when it ends, whether well
    // or badly.
    const read = bring(file).finally(() => {
      isRead = true;
    });
    for (let calls = 0; calls < 10; calls++) await call("FolderService/ListFolders", {});
    // Ten calls have been answered one after another and the file is still being read, so they did
    // not have to wait for it. The name is compared along with the flag so that a failure tells
    // which file it was.
    expect([name, isRead]).toEqual([name, false]);
    expect((await read).message).toContain(why);
  }
  expect((await bring(await send("Wedges.3mf", copiesAlone()))).parts).toHaveLength(1);
  // Neither the files that were given up nor the good one may leave anything in the folder used
  // for reading.
  expect(readdirSync(join(data, "reading"))).toEqual([]);
});
