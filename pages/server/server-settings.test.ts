// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import {
  type GetSettingsResponse,
  type MaterialDefault,
  MaterialDefaultSchema,
  SettingsService,
} from "../../protocol";
import { serve } from "./fake-server";
import { changingDefaults } from "./server-settings.svelte";
import { Slot } from "./slot.svelte";
import { settings } from "./transport";

test("a print default is changed beside what another computer has changed since", async () => {
  // Gives the whole list, since the server takes and replaces it as a whole.
  const brims = (pla: number, petg: number) =>
    Object.entries({ PLA: pla, PETG: petg }).map(([material, brimFromMm]) =>
      create(MaterialDefaultSchema, { material, brimFromMm }),
    );
  let kept = brims(1, 1);
  serve(({ service }) =>
    service(SettingsService, {
      getSettings: () => ({ materialDefaults: kept }),
      setMaterialDefaults({ defaults }) {
        kept = defaults;
        return { resliced: 3 };
      },
    }),
  );
  const slot = new Slot<GetSettingsResponse>();
  await slot.request(() => settings.getSettings({}));
  // The slot still holds 1 and 1, while the server now has 5 for PETG.
  kept = brims(1, 5);
  // This is applied twice: to the slot's list, to show it at once, and to the list fetched just
  // before sending. Made from the slot's list alone, the sent one would be 9 and 1, and the 5
  // would be lost.
  const thicker = (all: MaterialDefault[]) =>
    all.map((one) => (one.material === "PLA" ? { ...one, brimFromMm: 9 } : one));
  expect(await changingDefaults(slot)(thicker)).toBe(3);
  expect(kept).toEqual(brims(9, 5));
});
