// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { expect, test, vi } from "vitest";
import { LibraryService, OnshapeRefSchema } from "../../protocol";
import { eachFile, onshapeParts } from "../incoming/asked-parts";
import { Bringing, Cancelled, onItsWay, SomeFailed } from "../incoming/bringing.svelte";
import { toasts } from "../kit/floating/toasts.svelte";
import { serve } from "../server/fake-server";
import { Shelf } from "./shelf.svelte";

/**
 * Three copies are chosen on purpose: the shelf has to ask for one all the same.
 */
const chosen = (...names: string[]) =>
  names.map((name) => ({ name, ref: create(OnshapeRefSchema, { partName: name }), copies: 3 }));

/** Brings every part in but those named "bad"; gives the names and copies asked for. */
function bringing(onAsked = (_name: string) => {}) {
  const asked: [name: string, copies: number][] = [];
  serve((router) =>
    router.service(LibraryService, {
      bringParts({ parts: [part] }) {
        const value = part?.source.value;
        // An Onshape source carries partName, an uploaded file carries name.
        const name =
          typeof value === "object" ? ("partName" in value ? value.partName : value.name) : "";
        asked.push([name, part?.copies ?? 0]);
        onAsked(name);
        // Goes by the start of the name, so "bad2.stl" fails as well.
        if (name.startsWith("bad")) throw new Error("It has no faces");
        return { parts: [{ meshName: name, hasSettings: name.endsWith(".3mf") }] };
      },
    }),
  );
  return asked;
}

test("one part that fails leaves the others, and quitting waits for them all", async () => {
  const unsaved = vi.fn();
  vi.stubGlobal("quarn", { unsaved });
  const asked = bringing();
  const shelf = new Shelf();
  const done = shelf.addOnshape(chosen("a", "bad", "c"));
  // The batch is listed before the first await in `bring`, so it can be read here without waiting.
  const [batch] = shelf.coming;
  expect(batch?.name).toBe("3 parts");
  const failure = await done.catch((error) => error);
  expect(failure).toBeInstanceOf(SomeFailed);
  expect(failure.failed).toEqual([1]);
  expect(failure.message).toMatch(
    /^1 part of 3 could not be brought in, the rest are in the library\. bad: /,
  );
  // The parts after the failed one are still asked for, each with one copy.
  expect(asked).toEqual([
    ["a", 1],
    ["bad", 1],
    ["c", 1],
  ]);
  // The shelf has let go of the batch, whose own counts remain: two in, one failed.
  expect([shelf.coming, batch?.done, batch?.failed]).toEqual([[], 2, 1]);
  // Work is announced once when the batch begins and cleared once when it ends, however many parts
  // it has.
  expect(unsaved.mock.calls).toEqual([["parts"], [""]]);
  // With nothing brought in, the message says nothing of a rest.
  await expect(shelf.addOnshape(chosen("bad"))).rejects.toThrow(
    /^1 part of 1 could not be brought in\. bad: /,
  );
});

test("a stopped batch abandons the call on its way and asks no more", async () => {
  const batch = new Bringing("lot");
  // Cancels from inside the server's answer to "b", while that call is still on its way.
  const asked = bringing((name) => {
    if (name === "b") batch.cancel();
  });
  const brought = batch.bring(onshapeParts(chosen("a", "b", "c")));
  await expect(brought).rejects.toThrow(Cancelled);
  expect(asked.map(([name]) => name)).toEqual(["a", "b"]);
  // "a" was in before the stop, "b" stays where it was interrupted and "c" was never begun.
  expect(batch.parts.map(({ stage }) => stage)).toEqual(["in", "bringing", "waiting"]);
  // A part counts as on its way until it is in, and the name of the batch itself counts too.
  expect([onItsWay([batch], "c"), onItsWay([batch], "a"), onItsWay([batch], "lot")]).toEqual([
    true,
    false,
    true,
  ]);
  // A batch that is already putting its parts in place can no longer be stopped.
  const putting = new Bringing("x");
  putting.doing = "putting";
  putting.cancel();
  expect(putting.stopped).toBe(false);
});

test("files are brought in one by one, each named in what went wrong with it", async () => {
  const asked = bringing();
  // Cutting three characters leaves the bare file name for both kinds of path used here:
  // "C:\\gone.stl" and "/p/ok.stl".
  const sendPart = vi.fn(async (path: string) => {
    if (path.includes("gone")) throw new Error("Error invoking remote method 'x': Error: no file");
    return { name: path.slice(3), sha256: "", size: 5, path, device: "" };
  });
  vi.stubGlobal("quarn", { sendPart, unsaved: () => {} });
  const added = new Shelf().addFiles(["C:\\gone.stl", "/p/ok.stl"]);
  // A lone failure is told by file name and reason, without the wrapping that the remote call put
  // around its message.
  await expect(added).rejects.toThrow(/^gone\.stl: no file$/);
  expect(asked).toEqual([["ok.stl", 1]]);
  // Two failures of three are counted together, each with its own reason, separated by a
  // semicolon.
  const several = new Shelf().addFiles(["/p/bad.stl", "/p/ok.stl", "/p/bad2.stl"]);
  await expect(several).rejects.toThrow(
    /^2 parts of 3 could not be brought in, the rest are in the library\. bad\.stl: [^;]*; bad2\.stl: [^;]*$/,
  );

  // Two of the three files carry settings, and one toast speaks for both of them.
  await new Shelf().addFiles(["/p/a.3mf", "/p/ok.stl", "/p/b.3mf"]);
  expect(toasts.list.map(({ text }) => text)).toEqual([
    expect.stringMatching(/^Imported as beds .* the 2 projects keep their colors/),
  ]);

  // Cancelling ends the run at once, unlike an ordinary failure, after which the next file is
  // still tried: "c" is never begun.
  const begun: string[] = [];
  const stopped = eachFile(["/a", "/b", "/c"], async (_, name) => {
    begun.push(name);
    if (name === "b") throw new Cancelled();
  });
  await expect(stopped).rejects.toThrow(Cancelled);
  expect(begun).toEqual(["a", "b"]);
});

test("files wait for a server that cannot be reached, together some minutes at most", async () => {
  vi.useFakeTimers();
  bringing();
  const away = new Error("The quarn server cannot be reached from this computer (timed out)");
  const file = { name: "a.stl", sha256: "", size: 5, path: "/a.stl", device: "" };
  // Unreachable for the first try only, so the second one succeeds.
  const sendPart = vi.fn(async () => file).mockRejectedValueOnce(away);
  vi.stubGlobal("quarn", { sendPart, unsaved: () => {} });
  const added = new Shelf().addFiles(["/a.stl"]);
  await vi.advanceTimersByTimeAsync(5000);
  await added;
  sendPart.mockRejectedValue(away);
  // The expectation is attached before the clock moves, so the rejection is already handled when
  // it comes.
  const lost = expect(new Shelf().addFiles(["/a.stl", "/b.stl"])).rejects.toThrow(/^a.*; b/);
  // These 200 seconds are enough for both files together to be given up.
  await vi.advanceTimersByTimeAsync(200_000);
  await lost;
  vi.useRealTimers();
});
