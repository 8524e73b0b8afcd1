// @vitest-environment jsdom
import { expect, test } from "vitest";
import { router } from "../data/router.svelte";
import { refusedHere } from "./floating/refused-here";
import { dismiss, shownRefusal } from "./floating/shown-refusal.svelte";
import { front, toldElsewhere } from "./told-elsewhere";

test("a late failure is told on the page where the person is by then, and only there", async () => {
  const fail = () => toldElsewhere(() => Promise.reject(new Error("The disk is full")), "Pots.mp4");
  const said = async (go: () => void) => {
    // The page is noted before the first await, so the work must start before `go` runs. The
    // rejection is handled only after it.
    const failing = fail();
    go();
    await expect(failing).rejects.toThrow("The disk is full");
    return shownRefusal.current?.text;
  };
  router.go("/history");
  // Only the query changes here, which is no new visit, so the page itself is left to tell of the
  // failure.
  expect(await said(() => router.replace("/history?printer=p"))).toBeUndefined();
  expect(await said(() => router.go("/printers"))).toBe("Pots.mp4: The disk is full");
  dismiss();
  // The same page is built anew for who comes back to it.
  const leaveAndReturn = () => {
    // The path ends up the same as before, so only the router's count of visits tells the two
    // apart.
    router.go("/queue");
    router.back();
  };
  expect(await said(leaveAndReturn)).toBe("Pots.mp4: The disk is full");
  dismiss();
  // The router stays where it is. The tab in front is part of the visit too.
  expect(await said(() => (front.tab = "a file"))).toBe("Pots.mp4: The disk is full");
  // Whoever is handed the failure after that has fewer words for it.
  const failing = fail().catch(refusedHere);
  router.go("/queue");
  await failing;
  expect(shownRefusal.current?.text).toBe("Pots.mp4: The disk is full");
});
