// @vitest-environment jsdom
import { flushSync } from "svelte";
import { expect, test } from "vitest";
import { PrinterService } from "../../protocol";
import { serve } from "../server/fake-server";
import { live } from "../server/live.svelte";
import { PrinterColors } from "./printer-colors.svelte";

const KEY = "quarn.printerColors";
const stored = () => JSON.parse(localStorage.getItem(KEY) ?? "{}");

/** Another page chooses a colour. */
function elsewhere(chosen: Record<string, string>) {
  // A browser sends the storage event only to other pages, so the test writes the value and then
  // dispatches the event itself.
  localStorage.setItem(KEY, JSON.stringify({ ...stored(), ...chosen }));
  dispatchEvent(new StorageEvent("storage", { key: KEY }));
}

test("every page keeps the colours that any page chose", async () => {
  const printers = [{ id: "a" }, { id: "b" }];
  serve((router) => router.service(PrinterService, { listPrinters: () => ({ printers }) }));
  const colors = new PrinterColors();
  await live.refreshPrinters();
  // Runs the pending effect now, which stores the colours that were just given out.
  flushSync();
  expect(stored()).toEqual({ a: "blue", b: "orange" });
  elsewhere({ a: "pink" });
  expect(colors.of("a").name).toBe("Pink");
  // Written before this page has heard of it.
  localStorage.setItem(KEY, JSON.stringify({ ...stored(), a: "teal" }));
  // Storage holds teal for "a" while this page still has pink. Setting "b" reads storage again
  // before it writes, so the teal survives.
  colors.set("b", "purple");
  expect(stored()).toEqual({ a: "teal", b: "purple" });
  // A printer without a colour falls back to blue.
  expect([colors.of("a").id, colors.of("gone").id]).toEqual(["teal", "blue"]);
  printers.push({ id: "c" });
  await live.refreshPrinters();
  flushSync();
  // Teal and purple are used once each, so "c" gets blue, the first in the palette that nobody
  // has.
  expect(stored()).toEqual({ a: "teal", b: "purple", c: "blue" });
});
