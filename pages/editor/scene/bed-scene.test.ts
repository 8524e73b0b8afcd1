// @vitest-environment jsdom
import { Box3, type Mesh, type MeshStandardMaterial, Vector3 } from "three";
import { afterEach, expect, test, vi } from "vitest";
import type { Picture } from "../../view3d/context";
import { PRESETS } from "../../view3d/view-presets";
import type { PlaceChange } from "./records";
import { openScene, part, plate, UNDERSIDE } from "./test-scene";

/** What was asked to be drawn last. */
let picture: Picture;
// Vitest lifts this call above the imports, so the scene gets this context from its first load.
// Nothing is rendered: `draw` keeps the request, and a test answers it by hand through
// `picture.take`. The factory may name `picture` because it is assigned only when `draw` runs.
vi.mock("../../view3d/context", () => ({
  openContext: () => ({
    use: () => () => {},
    draw(_: object, asked: Picture) {
      picture = asked;
    },
  }),
}));

/**
 * Set by `open`, which a test has to await before it uses `at`, `moved`, `drag` or `told`.
 */
let at: Awaited<ReturnType<typeof openScene>>;
const open = async (...plates: Parameters<typeof openScene>[0]) => {
  at = await openScene(plates);
};
afterEach(() => at.scene.dispose());

/**
 * In the part's own coordinates, from its corner. `moved` turns it into a place of the bed before
 * it adds the millimetres.
 */
const TOP = [10, 10, 20] as const;
/** Where the top of a cube is seen once it has moved by so many mm. */
const moved = (id: string, x: number, y: number) =>
  at.onPage(
    at
      .meshOf(id)
      .localToWorld(new Vector3(...TOP))
      .add(new Vector3(x, y, 0)),
  );
/**
 * Presses and moves but does not let go, so the caller decides how the drag ends. The goal is
 * worked out before the press because `moved` reads where the mesh is now; after the move it would
 * be one step further on.
 */
function drag(id: string, x: number, y: number) {
  const to = moved(id, x, y);
  at.press(at.seen(id, ...TOP));
  at.move(to);
  return to;
}
/**
 * The first argument of the latest call, or undefined while nothing has been told.
 */
const told = () => at.told.change.mock.lastCall?.[0] as PlaceChange[];

test("another bed shows none of the parts before, then its plate, then its parts", async () => {
  await open(plate("A", part("cube1", 50, 50)));
  const seen: unknown[] = [];
  // Stands in for the canvas's context and notes each image handed to it, also the null that
  // blanks it.
  const shows = { transferFromImageBitmap: (image: unknown) => seen.push(image) };
  at.view.canvas.getContext = (() => shows) as never;
  const image = (name: string) => ({ name, close() {} }) as unknown as ImageBitmap;
  // Names the parts that the latest request leaves out of its picture.
  const hidden = () => picture.without?.().map(({ name }) => name);
  picture.take(image("first plate"));
  at.frame();
  picture.take(image("first parts"));
  // Keeps the request made for plate A, so that it can be answered after plate B has replaced it.
  const late = picture;
  // No plate id is shared with the list before, so `setPlates` renews the view. That gives the
  // null in the list below.
  at.scene.setPlates([plate("B", part("cube2", 50, 50))]);
  late.take(image("first parts, late"));
  at.frame();
  expect(hidden()).toEqual(["cube2"]);
  picture.take(image("plate"));
  at.frame();
  expect(hidden()).toEqual([]);
  picture.take(image("parts"));
  // The order matters as much as the entries: the late image of the first bed would be an extra
  // one here and fail the test.
  expect(seen).toMatchObject([
    { name: "first plate" },
    { name: "first parts" },
    null,
    { name: "plate" },
    { name: "parts" },
  ]);
});

test("a part follows the pointer, and is told once when it is let go", async () => {
  await open(plate("A", part("cube1", 50, 50), part("cube2", 100, 50)));
  at.press(at.seen("cube1", ...TOP));
  expect(at.told.select).toHaveBeenLastCalledWith(["cube1"]);
  // A hundredth of a millimetre is too little to begin a drag, so a hand that trembles during a
  // click does not shift the part.
  at.move(moved("cube1", 0.01, 0));
  expect(at.place("cube1")).toEqual([50, 50, 0]);
  // The part has not moved yet, so this counts from 50, 50 and ends at 70, 80.
  const to = moved("cube1", 20, 30);
  at.move(to);
  expect(at.place("cube1")).toEqual([70, 80, 0]);
  expect(at.told.change).not.toHaveBeenCalled();
  at.release(to);
  expect(told()).toEqual([{ id: "cube1", plate: "A", x: 70, y: 80, yaw: 0 }]);
  expect(at.told.change).toHaveBeenCalledOnce();
});

test("a part that is dragged towards the horizon stays near the plates", async () => {
  await open(plate("A", part("cube1", 50, 50)));
  // At a height of 25 the camera is just 5 mm above the top that is pressed, so the pointer's line
  // runs almost level and would meet that height extremely far away.
  at.view.camera.position.set(100, -400, 25);
  at.view.orbit.update();
  at.press(at.seen("cube1", ...TOP));
  at.move(at.onPage(new Vector3(60, 1e6, 20)));
  // Held by its middle, 100 mm behind the plate.
  expect(at.place("cube1")[1]).toBe(290);
});

test("a part stays in the hand while a plate that comes moves the others", async () => {
  const plates = [plate("A", part("cube1", 100, 150)), plate("B"), plate("C")];
  await open(...plates);
  // The camera keeps the open plate where it is seen. That is why `to`, worked out before plate D
  // comes, still means the same spot of plate A afterwards.
  at.scene.setOpen("A");
  const to = drag("cube1", 10, 0);
  // `setPlates` asks the pointer which parts it holds and leaves those alone. Otherwise cube1
  // would jump back to x 100 in the middle of the drag.
  at.scene.setPlates([...plates, plate("D")]);
  at.move(to);
  at.release(to);
  expect(told()).toEqual([{ id: "cube1", plate: "A", x: 110, y: 150, yaw: 0 }]);
});

const outside = "letting go outside the view";
test.each(["pointercancel", "Escape", outside])(
  "%s ends a drag with the parts put back",
  async (how) => {
    await open(plate("A", part("cube1", 50, 50)), plate("B"));
    // Plates lie 260 mm apart, so this puts the part at 50 + 260 = 310, over plate B. A drag that
    // was not called off would be told as a change of plate.
    const to = drag("cube1", 260, 0);
    expect(at.place("cube1")).toEqual([310, 50, 0]);
    expect(at.view.controls.enabled).toBe(false);
    if (how === "Escape") at.key(how);
    else if (how === outside) at.release({ clientX: -20, clientY: 500 });
    else at.pointer(how, to);
    expect(at.place("cube1")).toEqual([50, 50, 0]);
    expect(at.view.controls.enabled).toBe(true);
    // The drag is already over, so a release that comes after it has nothing left to tell.
    at.release(to);
    expect(at.told.change).not.toHaveBeenCalled();
    expect(at.scene.chosen).toEqual(["cube1"]);
  },
);

test("a part goes to the plate nearest to its middle, which opens, with all that are chosen", async () => {
  await open(plate("A", part("cube1", 150, 50), part("cube2", 100, 100)), plate("B"));
  at.scene.setSelection(["cube1", "cube2"]);
  // The middle of cube1 goes to 150 + 75 + 10 = 235, past 230, which is halfway between the
  // middles of the plates at 100 and 360. It is told as 225 − 260 = −35 on plate B. The middle of
  // cube2 is at 185 and stays with plate A.
  at.release(drag("cube1", 75, 0));
  expect(told()).toEqual([
    { id: "cube1", plate: "B", x: -35, y: 50, yaw: 0 },
    { id: "cube2", plate: "A", x: 175, y: 100, yaw: 0 },
  ]);
  // Pressing the part opens its own plate, and the drop then opens the one it went to.
  expect(at.told.plate.mock.calls).toEqual([["A"], ["B"]]);
});

test("parts stay as the hand left them until the page has followed, or has not", async () => {
  const before = [plate("A", part("cube1", 50, 50)), plate("B")];
  await open(...before);
  let answer = () => {};
  // The page's answer stays open until `answer` is called, and until then the edit counts as ahead
  // of what the page gives.
  at.told.change.mockReturnValue(new Promise<void>((done) => (answer = done)));
  at.release(drag("cube1", 20, 0));
  at.key("r");
  at.key("r");
  // Each change tells the whole place so far, not a step: the drag's 20 mm and both quarter turns
  // are in the last one.
  expect(told()).toEqual([{ id: "cube1", plate: "A", x: 70, y: 50, yaw: 180 }]);
  // Something else of the page has changed meanwhile.
  at.scene.setPlates([plate("A", part("cube1", 50, 50)), plate("B"), plate("C")]);
  // The middle is at 70 + 10 = 80. After half a turn about it, the mesh's own corner lies at 90
  // instead of 70, while the x that is told remains 70.
  expect(at.place("cube1")[0]).toBe(90);
  // The page has answered without giving a new place, so the scene draws the last plates given
  // again, where cube1 is still at 50.
  answer();
  await vi.waitFor(() => expect(at.place("cube1")).toEqual([50, 50, 0]));
});

test("parts are chosen by clicks, several with a key held, and none beside them", async () => {
  await open(plate("A", part("cube1", 50, 50), part("cube2", 100, 50)));
  const [one, two] = [at.seen("cube1", ...TOP), at.seen("cube2", ...TOP)];
  const beside = moved("cube1", 0, 100);
  const shift = { shiftKey: true };
  at.click(one);
  at.click(two, shift);
  expect(at.scene.chosen).toEqual(["cube1", "cube2"]);
  at.click(one, shift);
  expect(at.scene.chosen).toEqual(["cube2"]);
  // With Shift held, a click beside the parts leaves the choice as it is; without it, the click
  // further down empties the choice.
  at.click(beside, shift);
  at.told.plate.mockClear();
  // The press began beside the parts, so letting go on cube1 neither chooses it nor opens a plate.
  at.press(beside);
  at.move(one);
  at.release(one);
  expect(at.scene.chosen).toEqual(["cube2"]);
  expect(at.told.plate).not.toHaveBeenCalled();
  at.click(beside);
  expect(at.told.plate).toHaveBeenCalledWith("A");
  expect(at.scene.chosen).toEqual([]);
  at.key("a", { ctrlKey: true });
  expect(at.told.select).toHaveBeenLastCalledWith(["cube1", "cube2"]);
  at.click(one);
  expect(at.scene.chosen).toEqual(["cube1"]);
});

test("a press that is let go beside the view leaves the next one as it is", async () => {
  await open(plate("A", part("cube1", 50, 50)));
  // This press has no release. The full click that follows must still count as a click of its own.
  at.press(moved("cube1", 0, 100));
  at.click(at.seen("cube1", ...TOP));
  expect(at.scene.chosen).toEqual(["cube1"]);
});

test("a key held down turns, copies and removes once, and only what is chosen", async () => {
  await open(plate("A", part("table", 50, 50)));
  for (const key of ["r", "Delete"]) at.key(key);
  expect([at.told.change, at.told.remove].map(({ mock }) => mock.calls.length)).toEqual([0, 0]);
  at.scene.setSelection(["table"]);
  // The table is 30 × 20 mm, so its middle is at 65, 60. Turned, it is 20 × 30, and its corner
  // comes to 65 − 10 = 55 and 60 − 15 = 45.
  at.key("R", { shiftKey: true });
  at.key("R", { shiftKey: true, repeat: true });
  // Its middle stays where it was.
  expect(told()).toEqual([{ id: "table", plate: "A", x: 55, y: 45, yaw: -90 }]);
  at.key("d", { metaKey: true });
  at.key("d", { metaKey: true, repeat: true });
  at.key("Backspace");
  expect(at.told.duplicate.mock.calls).toEqual([[["table"]]]);
  expect(at.told.remove.mock.calls).toEqual([[["table"]]]);
});

test("a click lays a part on its face; a drag from there only turns the view", async () => {
  await open(plate("A", part("table", 50, 50)));
  at.scene.setMode("lay");
  const front = at.seen("table", 5, 0, 5);
  // Lights the top first, so that the next hover has something to replace.
  at.hover(at.seen("table", 20, 10, 12));
  at.hover(front);
  // The lit face is the last child of the mesh. The front is flat at y 50, whereas a top still lit
  // would stretch the box to 70.
  const lit = new Box3().setFromObject(at.meshOf("table").children.at(-1) as Mesh);
  // The front alone, and no longer the top.
  expect([lit.min.y, lit.max.y].map(Math.round)).toEqual([50, 50]);
  at.press(front);
  at.move(at.seen("table", 25, 0, 11));
  // Back where the press began, yet no click, because the pointer had moved in between.
  at.release(front);
  expect(at.told.change).not.toHaveBeenCalled();
  at.click(front);
  // Many people press everything twice.
  at.click(front);
  expect(at.told.change).toHaveBeenCalledOnce();
  const [{ rotation, ...place } = {} as PlaceChange] = told();
  // The front looks along −y in the part's own coordinates, so the rotation has to carry that
  // direction to straight down.
  const down = new Vector3(0, -1, 0).applyQuaternion(rotation as NonNullable<typeof rotation>);
  expect(down.z).toBeCloseTo(-1);
  // 30 × 20 mm became 30 × 12 around the same middle.
  expect(place).toEqual({ id: "table", plate: "A", x: 50, y: 54, yaw: 0 });
  expect(at.meshOf("table").position.z).toBeCloseTo(0);
});

test("a click on an overhang gives it supports, and another takes them off", async () => {
  await open(plate("A", part("table", 50, 50)));
  // From below the bed, since the underside of the table top cannot be clicked from above.
  at.view.camera.position.z = -200;
  at.view.orbit.update();
  const under = at.seen("table", 25, 10, 10);
  at.click(under);
  expect(at.told.paint).not.toHaveBeenCalled();
  at.scene.showOverhangs(true);
  at.hover(under);
  expect(at.told.hint).toHaveBeenLastCalledWith(
    expect.objectContaining({ text: "Click to add support" }),
  );
  at.scene.showOverhangs(false);
  at.frame();
  expect(at.told.hint).toHaveBeenLastCalledWith(undefined);
  at.scene.showOverhangs(true);
  // The page gives no new plates between these clicks, so the second one goes by what the scene
  // itself shows as painted. Each call tells the whole painting, which is why taking the supports
  // off reads as an empty `added`.
  at.click(under);
  at.click(under);
  expect(at.told.paint.mock.calls.map(([parts]) => parts.get("table"))).toEqual([
    { added: UNDERSIDE, removed: [], mesh: "table" },
    { added: [], removed: [], mesh: "table" },
  ]);
});

test("a brush reaches an overhang through the part, and Shift wipes for the whole stroke", async () => {
  await open(plate("A", part("table", 50, 50), part("cube", 100, 50)));
  at.scene.setMode("add");
  at.scene.setBrush(15);
  const above = at.seen("table", 20, 10, 12);
  const wall = at.seen("cube", 10, 0, 10);
  at.hover(wall);
  expect(at.told.hint.mock.lastCall?.[0].text).toMatch(/^Nothing to hold up here/);
  at.click(wall);
  expect(at.told.paint).not.toHaveBeenCalled();
  // `Brush.hit` follows the pointer's line through the part and takes the nearest crossing where
  // the tool has something to paint. A click on the top therefore reaches the underside.
  at.click(above);
  expect(at.told.paint.mock.lastCall?.[0].get("table")?.added).toEqual(UNDERSIDE);
  // All within reach is painted already, so nothing is left to take and nothing is told.
  at.click(above);
  expect(at.told.paint).toHaveBeenCalledOnce();
  // Shift is held at the press alone. The move and the release come without it, and the stroke
  // wipes all the same.
  at.press(above, { shiftKey: true });
  at.move(wall);
  at.release(wall);
  expect(at.told.paint.mock.lastCall?.[0]).toEqual(
    new Map([["table", { added: [], removed: [], mesh: "table" }]]),
  );
});

test("plates that swap keep what is drawn of them, and the camera stays on the open one", async () => {
  const [a, b] = [plate("A", part("cube1", 50, 50)), plate("B", part("cube2", 100, 50))];
  await open(a, b);
  at.scene.setOpen("B");
  at.scene.framePlate("B");
  // Collects the first child of each group in the scene's order, to compare what is drawn before
  // and after the swap.
  const slabs = () => {
    const found: unknown[] = [];
    at.view.scene.traverse((it) => it.type === "Group" && found.push(...it.children.slice(0, 1)));
    return found;
  };
  const [drawn, seen] = [slabs(), at.seen("cube2", ...TOP)];
  at.scene.setPlates([b, a]);
  expect(slabs()).toEqual(drawn);
  // Plate B is now the first, so cube2 went from x 360 to 100. The camera has to move along by 260
  // mm for the part to be seen at the same place of the page.
  expect(at.place("cube2")).toEqual([100, 50, 0]);
  const now = at.seen("cube2", ...TOP);
  expect(now.clientX).toBeCloseTo(seen.clientX);
  expect(now.clientY).toBeCloseTo(seen.clientY);
});

test("what is chosen or to be looked at may come later", async () => {
  await open(plate("A"));
  at.scene.setSelection(["cube"]);
  at.scene.framePlate("B");
  // The choice lists parts that are there; the id asked for is remembered until its part comes.
  expect(at.scene.chosen).toEqual([]);
  at.scene.setPlates([plate("A"), plate("B", part("cube", 50, 50))]);
  await at.scene.drawn("B");
  expect(at.scene.chosen).toEqual(["cube"]);
  // The second plate begins at 260, and its middle is 100 mm further.
  expect(at.view.orbit.target.x).toBeCloseTo(360);
  // The same part, on a plate that took the other's place.
  at.scene.setPlates([plate("A"), plate("C", part("cube", 50, 50))]);
  // The change has to name the plate the part is on now, not the one it was first drawn on.
  at.scene.turnChosen(90);
  expect(told()[0]?.plate).toBe("C");
});

test("a part whose mesh is not read is a box of its size, turned about its middle and checked", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const size = { x: 120, y: 20, z: 10 };
  // Not awaited yet: opening waits on timers that stand still until the next line advances them,
  // so awaiting here would hang.
  const opening = open(plate("A", part("gone", 30, 80, { size })));
  await vi.advanceTimersByTimeAsync(9000);
  await opening;
  vi.useRealTimers();
  expect(fetch).toHaveBeenCalledTimes(3);
  // A box has its origin in its middle: 30 + 60, 80 + 10 and half the height of 10.
  expect(at.place("gone")).toEqual([90, 90, 5]);
  at.scene.setSelection(["gone"]);
  // About the middle at 90, 90 the box becomes 20 × 120 mm, so its corner goes to 90 − 10 = 80 and
  // 90 − 60 = 30.
  at.scene.turnChosen(90);
  expect(told()).toEqual([{ id: "gone", plate: "A", x: 80, y: 30, yaw: 90 }]);
  expect(at.told.check.mock.lastCall?.[0][0]?.items).toMatchObject([{ mesh: "gone", yaw: 90 }]);
});

test("whatever the check goes by asks for a new one, and nothing else does", async () => {
  const items = [part("cube1", 50, 50), part("cube2", 100, 50)] as const;
  await open(plate("A", ...items));
  const [first, second] = items;
  const closer = plate("A", ...items);
  closer.shape = { ...closer.shape, gap: 2 };
  // Counts the checks asked for at once by these plates. Each call is compared with the plates of
  // the call before, so the order of the expectations below matters.
  const asks = (spec: typeof closer) => {
    at.told.check.mockClear();
    at.scene.setPlates([spec]);
    return at.told.check.mock.calls.length;
  };
  expect(asks(plate("A", first, { ...second, color: "#ffffff" }))).toBe(1);
  const { color } = at.meshOf("cube2").material as MeshStandardMaterial;
  expect(color.getHexString()).toBe("ffffff");
  expect(asks(plate("A", ...items))).toBe(1);
  expect(asks(closer)).toBe(1);
  // Compared with `closer`, just the threshold differs, and the check does not go by that.
  expect(asks({ ...closer, items: [first, { ...second, threshold: 50 }] })).toBe(0);
});

test("only the newest check counts, and one that fails leaves what was known", async () => {
  await open(plate("A", part("cube1", 50, 50)));
  // The page may still know of problems that a view before this one has found.
  await vi.waitFor(() => expect(at.told.problems.mock.calls).toEqual([[new Map()]]));
  at.told.problems.mockClear();
  // One entry for each check asked for, so the test can answer them out of order. An empty reason
  // makes that check fail.
  const answers: ((bad: string) => void)[] = [];
  const off = (reason: string) => new Map([["cube1", { reason, needs: "place" as const }]]);
  at.told.check.mockImplementation(
    () =>
      new Promise((done, fail) => {
        answers.push((bad) => (bad ? done({ problems: off(bad), towers: new Map() }) : fail()));
      }),
  );
  const to = drag("cube1", 20, 0);
  // `moved` counts from where the part is now, so this goes on from 70 to 90 and asks for another
  // check.
  at.move(moved("cube1", 20, 0));
  answers[1]?.("is off the plate");
  // The older check answers last, and its reason must not replace the newer one.
  answers[0]?.("is on another part");
  await vi.waitFor(() => expect(at.told.problems).toHaveBeenCalled());
  at.release(to);
  answers[2]?.("");
  await Promise.resolve();
  expect(at.told.problems.mock.calls).toEqual([[off("is off the plate")]]);
});

test.each(PRESETS)(
  "with $name's controls a drag moves either the part or the view",
  async (preset) => {
    await open(plate("A", part("cube1", 50, 50)));
    at.view.setControls(preset);
    // Cloned because the camera's position is one object changed in place; without a copy it would
    // be compared with itself.
    const before = at.view.camera.position.clone();
    at.release(drag("cube1", 20, 0));
    expect([at.place("cube1")[0], at.view.camera.position]).toEqual([70, before]);
    for (const { button, keys } of preset.drags) {
      // That drag is the part's, and the view's only beside it.
      if (button === "left" && keys.length === 0) continue;
      const isKey = (key: string) => keys.some((held) => held === key);
      // The place in the list is the number the browser gives that button: 0 left, 1 middle, 2
      // right.
      const held = {
        button: ["left", "middle", "right"].indexOf(button),
        shiftKey: isKey("shift"),
        altKey: isKey("alt"),
        ctrlKey: isKey("ctrl"),
        metaKey: isKey("command"),
      };
      const key = (type: string) => {
        // The other keys travel as flags on the pointer events; these have none, so they are
        // pressed on the document.
        for (const name of keys.filter((key) => key.startsWith("f")))
          document.dispatchEvent(new KeyboardEvent(type, { key: name.toUpperCase() }));
      };
      const from = at.view.camera.position.clone();
      // Looked up again for each drag, because the one before has moved the camera.
      const on = at.seen("cube1", ...TOP);
      key("keydown");
      at.press(on, held);
      const to = { clientX: on.clientX + 40, clientY: on.clientY + 30 };
      // A button of −1 is what a browser reports on a move during which no button changes.
      at.pointer("pointermove", to, { ...held, button: -1, buttons: 1 });
      at.pointer("pointerup", to, held);
      key("keyup");
      expect(at.view.camera.position.distanceTo(from), `${keys} ${button}`).toBeGreaterThan(1);
      // The part stays at 70 and chosen, although the drag began right on it.
      expect([at.place("cube1")[0], at.scene.chosen]).toEqual([70, ["cube1"]]);
    }
  },
);
