// @vitest-environment jsdom
import { ConnectError } from "@connectrpc/connect";
import { expect, test } from "vitest";
import { SettingsService, ViewControls } from "../../protocol";
import { serve } from "../server/fake-server";
import { viewControls } from "./view-controls.svelte";

test("a choice holds at once, and the old one comes back when it is refused", async () => {
  // Stands for the server's stored choice; the handlers below read and replace it.
  let kept = ViewControls.UNSPECIFIED;
  serve((router) =>
    router.service(SettingsService, {
      getSettings: () => ({ viewControls: kept }),
      setViewControls({ controls }) {
        if (controls === ViewControls.RHINO) throw new ConnectError("no");
        kept = controls;
        return {};
      },
    }),
  );
  const name = () => viewControls.preset.name;
  // Nothing is loaded yet, so the default applies; after loading, the unspecified value 0 leads to
  // it too.
  expect(name()).toBe("Onshape");
  await viewControls.load();
  expect(name()).toBe("Onshape");
  await viewControls.set(ViewControls.FUSION);
  // Not awaited, so the next line sees the choice before the server has refused it.
  const refused = viewControls.set(ViewControls.RHINO);
  expect(name()).toBe("Rhino");
  await expect(refused).rejects.toThrow("no");
  expect(name()).toBe("Fusion");
});
