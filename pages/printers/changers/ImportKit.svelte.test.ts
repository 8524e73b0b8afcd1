// @vitest-environment jsdom
import { flushSync, mount, unmount } from "svelte";
import { expect, test, vi } from "vitest";
import { PrinterService } from "../../../protocol";
import { serve } from "../../server/fake-server";
import ImportKit from "./ImportKit.svelte";

test("a preset is for the kind that was shown as its file was asked for", async () => {
  const asked: string[] = [];
  vi.stubGlobal("quarn", { track: () => {} });
  serve(({ service }) =>
    service(PrinterService, {
      importChangerKind({ kindId }) {
        asked.push(kindId);
        return {};
      },
    }),
  );
  // Reactive, so that a later change of the kind reaches the mounted component.
  const props = $state({ kindId: "stack" });
  const kit = mount(ImportKit, { target: document.body, props });
  flushSync();
  document.querySelector("button")?.click();
  // The kind changes while the file is still being chosen. The import has to go to "stack", which
  // was shown at the click.
  props.kindId = "clearer";
  flushSync();
  const chooser = document.querySelector("input") as HTMLInputElement;
  const file = { name: "kit.zip", arrayBuffer: async () => new ArrayBuffer(1) };
  // A script cannot put a plain object into an input's file list, so the property is defined anew
  // on this element.
  Object.defineProperty(chooser, "files", { value: [file] });
  chooser.dispatchEvent(new Event("change", { bubbles: true }));
  await vi.waitFor(() => expect(asked).toEqual(["stack"]));
  unmount(kit);
});
