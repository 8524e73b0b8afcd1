// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { flushSync, mount, unmount } from "svelte";
import { expect, test, vi } from "vitest";
import { type BuildPlate, BuildPlateSchema, PrinterService } from "../../../protocol";
import { serve } from "../../server/fake-server";
import BuildPlateSheet from "./BuildPlateSheet.svelte";

test("editing a build plate leaves what others have changed of it meanwhile", async () => {
  const opened = create(BuildPlateSchema, { id: "c", type: "Textured", name: "C" });
  let plate: BuildPlate | undefined = { ...opened, name: "Ours" };
  serve(({ service }) =>
    service(PrinterService, {
      listBuildPlates: () => ({ plates: plate ? [plate] : [] }),
      updateBuildPlate(asked) {
        plate = asked.plate;
        return {};
      },
    }),
  );
  const onclose = vi.fn();
  const sheet = mount(BuildPlateSheet, {
    target: document.body,
    props: { plate: opened, onclose },
  });
  const field = (name: string) =>
    document.querySelector<HTMLInputElement>(`[aria-label="${name}"]`) as HTMLInputElement;
  await vi.waitFor(() => expect(field("The id written on it").value).toBe("Ours"));
  field("The id of its first side").value = "rough";
  field("The id of its first side").dispatchEvent(new Event("input"));
  plate = { ...opened, name: "Theirs" };
  flushSync();
  document.querySelector<HTMLElement>(".primary")?.click();
  await vi.waitFor(() => expect(onclose).toHaveBeenCalled());
  expect(plate).toMatchObject({ name: "Theirs", firstSide: "rough", type: "Textured" });
  unmount(sheet);
});
