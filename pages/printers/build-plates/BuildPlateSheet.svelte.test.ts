// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { flushSync, mount, unmount } from "svelte";
import { expect, test, vi } from "vitest";
import { type BuildPlate, BuildPlateSchema, PrinterService } from "../../../protocol";
import { serve } from "../../server/fake-server";
import BuildPlateSheet from "./BuildPlateSheet.svelte";

test("editing a build plate leaves what others have changed of it meanwhile", async () => {
  const opened = create(BuildPlateSchema, { id: "c", type: "Textured", name: "C" });
  // What the server holds. It already differs from the copy the sheet is opened with, "Ours"
  // against "C", so a sheet that trusted its copy would be found out.
  let plate: BuildPlate | undefined = { ...opened, name: "Ours" };
  serve(({ service }) =>
    service(PrinterService, {
      listBuildPlates: () => ({ plates: plate ? [plate] : [] }),
      updateBuildPlate(asked) {
        // A save replaces the whole record, so any outdated field sent along would show in the
        // expectations.
        plate = asked.plate;
        return {};
      },
    }),
  );
  const onclose = vi.fn();
  const field = (name: string) =>
    document.querySelector<HTMLInputElement>(`[aria-label="${name}"]`) as HTMLInputElement;
  /** Others give it another name in the moment before this is saved. */
  const edit = async (side: string, theirs: string) => {
    const props = { plate: opened, onclose };
    const sheet = mount(BuildPlateSheet, { target: document.body, props });
    // The stored name appears only after the sheet has read the plate anew. Typing waits for that.
    await vi.waitFor(() => expect(field("The id written on it").value).toBe(plate?.name));
    field("The id of its first side").value = side;
    // Setting a value from a script fires no event, so the sheet has to be told of the typing.
    field("The id of its first side").dispatchEvent(new Event("input"));
    // This falls between the sheet's reading and its saving: the name on screen is now outdated,
    // though nobody edited it here.
    plate = { ...opened, name: theirs };
    flushSync();
    document.querySelector<HTMLElement>(".primary")?.click();
    return sheet;
  };
  const sheet = await edit("rough", "Theirs");
  await vi.waitFor(() => expect(onclose).toHaveBeenCalled());
  expect(plate).toMatchObject({ name: "Theirs", firstSide: "rough", type: "Textured" });
  unmount(sheet);

  // Nor does it matter that the sheet is closed by then.
  unmount(await edit("smooth", "Others"));
  await vi.waitFor(() => expect(plate).toMatchObject({ name: "Others", firstSide: "smooth" }));
});
