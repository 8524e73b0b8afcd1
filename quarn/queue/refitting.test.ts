/*
 * Checks how the slices of beds follow the printers that are there and the changes made to the
 * beds. `start` gives each test its own quarn with a fast clock and helpers that lay a block on a
 * bed, add a printer and wait for a finished slice. Slicing goes on in the background, so the
 * tests poll for its result and read directly what must hold at once.
 */
import { rmSync } from "node:fs";
import { expect, test } from "vitest";
import { type Bed, JobState, PrinterService, QueueService, SliceState } from "../../protocol";
import { outdate } from "../beds/plates";
import { setsOf } from "../beds/sets";
import { libraryOf } from "../library/library";
import { derive } from "../library/reading";
import { polygon, raised } from "../mesh/shapes";
import { ACCESS_CODE, SHOP } from "../printers/seed";
import { testQuarn } from "../test-quarn";

const ROWAN = SHOP.find(({ name }) => name === "Rowan")?.id ?? "";
/** An A1 mini. */
const HAZEL = "0300CA510400273";

/** A quarn without printers where an hour's work takes a moment, and blocks of these sides. */
async function start() {
  const { quarn, client } = await testQuarn();
  // An hour of the quarn's time passes in 72 ms.
  quarn.clock.speed = 50_000;
  const printers = client(PrinterService);
  // The block is `side` wide, 20 deep and 10 high. Each call adds a library entry of its own, so
  // no two beds share a part.
  const bedOf = async (x: number, y: number, side = 20) => {
    const base = polygon([
      [0, 0],
      [side, 0],
      [side, 20],
      [0, 20],
    ]);
    const { id } = libraryOf(quarn).add({ name: "Block" }, await derive(quarn, raised(base, 10)));
    const items = [{ id: "a", entryId: id, name: "Block", placement: { x, y, yawDegrees: 0 } }];
    const [bed] = setsOf(quarn).add([{ name: `${x}`, items }], { what: "made the bed" });
    return bed?.id ?? "";
  };
  const add = (serial: string) => printers.addPrinter({ serial, accessCode: ACCESS_CODE });
  const bed = (id: string) => quarn.beds.get(id);
  // Gives back a polling assertion that has to be awaited. The three fields are checked together,
  // as a bed can be ready and still have an outdated slice.
  const isSliced = (id: string) =>
    expect
      .poll(() => bed(id))
      .toMatchObject({ sliceState: SliceState.READY, stale: false, sliceError: "" });
  return { quarn, client, printers, bedOf, add, bed, isSliced };
}

test("a newcomer's first bed prints on the first printer, whatever it was sliced for", async () => {
  const { quarn, client, bedOf, add, isSliced } = await start();
  const first = await bedOf(100, 100);
  // No printer exists yet, so this slice cannot have been made with Rowan in view.
  await isSliced(first);
  await add(ROWAN);
  await client(QueueService).enqueue({ bedIds: [first] });
  await expect.poll(() => quarn.jobs.list()[0]?.state).not.toBe(JobState.QUEUED);
});

test("beds fit each printer for itself, and are tried again when its plate changes", async () => {
  const { printers, bedOf, add, bed, isSliced } = await start();
  await add(ROWAN);
  // `small` touches the front edge near the corner. `far` reaches from 200 to 220 both ways, which
  // fits a plate 256 wide but not that of the A1 mini.
  const [small, far] = [await bedOf(5, 0), await bedOf(200, 200)];
  await isSliced(small);
  await isSliced(far);
  await add(HAZEL);
  // Meanwhile the others go on with what they have.
  expect(bed(far)).toMatchObject({ sliceState: SliceState.READY, stale: false });
  // One line per variant, such as "A1 READY", with the error after it if there is one. Sorting
  // keeps the order of the variants out of the comparison.
  const states = (id: string) =>
    bed(id)
      ?.variants.map((one) => `${one.model} ${SliceState[one.sliceState]} ${one.sliceError}`.trim())
      .sort();
  await expect.poll(() => states(small)).toEqual(["A1 READY", "A1 mini READY"]);
  await expect
    .poll(() => states(far))
    .toEqual(["A1 READY", "A1 mini FAILED Block is off the plate"]);
  // One variant that failed does not fail the bed, as long as another can be printed.
  await isSliced(far);
  expect(bed(far)?.plate).toMatchObject({ width: 256, models: ["A1"] });
  // What does not fit the smallest of the printers is laid out for the others.
  const long = await bedOf(5, 50, 200);
  await isSliced(long);
  expect(bed(long)?.plate?.width).toBe(256);

  const { kinds } = await printers.listChangerKinds({});
  const kindId = kinds.find(({ name }) => name === "Plate stack")?.id;
  await printers.setPlateChanger({ printerId: ROWAN, kindId });
  const inCorner = "Block is in a corner that must stay clear";
  // The changer belongs to Rowan, so the A1 variant alone is refused; the slice for the other
  // printer stays.
  await expect.poll(() => states(small)).toEqual([`A1 FAILED ${inCorner}`, "A1 mini READY"]);
  await printers.removePrinter({ id: HAZEL });
  await expect.poll(() => states(far)).toEqual(["A1 READY"]);
  // With Hazel gone no variant can be printed any more, so the reason becomes the error of the bed
  // itself.
  await expect.poll(() => bed(small)?.sliceError).toBe(inCorner);
  await printers.setPlateChanger({ printerId: ROWAN, kindId: "" });
  await isSliced(small);
  // Nobody has another printer while the only one is broken.
  await printers.setBroken({ printerId: ROWAN, broken: true, note: "The fan is stuck" });
  // Read without polling: a printer marked broken must not disturb the slice even for a moment.
  expect(bed(small)).toMatchObject({ sliceState: SliceState.READY, plate: { models: ["A1"] } });
});

test("a bed that is changed while it is sliced leaves no other slice behind", async () => {
  const { quarn, bedOf, bed, isSliced } = await start();
  const id = await bedOf(100, 100);
  await isSliced(id);
  // Slowed down, so that the poll below can catch the bed while it is being sliced.
  quarn.clock.speed = 20;
  // Works on a copy, because `outdate` changes the object it is given; `put` then stores the
  // result.
  const change = () => {
    const now = { ...(bed(id) as Bed) };
    outdate(now);
    quarn.beds.put(now);
  };
  change();
  // The second change has to come in the middle of the slicing, or the test would prove nothing
  // about a slice that was overtaken.
  await expect.poll(() => bed(id)?.sliceState).toBe(SliceState.SLICING);
  change();
  await isSliced(id);
  // Comparing the whole list also catches a slice that was stored but belongs to no bed.
  expect(quarn.slices.list().map((slice) => slice.id)).toEqual([bed(id)?.sliceId]);
});

test("a bed whose part is gone says so in a sentence", async () => {
  const { quarn, bedOf, bed, isSliced } = await start();
  const id = await bedOf(100, 100);
  await isSliced(id);
  // The first slice is finished already, so the loss shows only once the bed is outdated and its
  // part is read again.
  rmSync(quarn.blobs.path(bed(id)?.items[0]?.previewSha256 ?? ""));
  const now = { ...(bed(id) as Bed) };
  outdate(now);
  quarn.beds.put(now);
  await expect.poll(() => bed(id)?.sliceError).toContain("damaged or gone");
});
