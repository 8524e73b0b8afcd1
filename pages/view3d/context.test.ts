// @vitest-environment jsdom
import { PerspectiveCamera, Scene } from "three";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openContext } from "./context";

/**
 * The mock factory below is lifted above the imports, so the state it reads has to be hoisted with
 * it.
 */
const graphics = vi.hoisted(() => ({ lost: false, drawn: 0, ended: 0 }));

vi.mock(import("three"), async (original) => ({
  ...(await original()),
  // A computer without graphics hardware, where a picture takes a while.
  WebGLRenderer: class {
    /**
     * No program ever appears here, so no picture counts as needing shaders and `draw` renders
     * straight away.
     */
    info = { programs: [] };
    getContext = () => ({
      getExtension: () => ({}),
      getParameter: () => "SwiftShader",
      isContextLost: () => graphics.lost,
      fenceSync: () => ({}),
      flush() {},
      // These stubs have no `UNSIGNALED`, so the fence counts as passed at the first look.
      getSyncParameter: () => 1,
    });
    setClearColor() {}
    setSize() {}
    compile() {}
    dispose() {}
    render = () => graphics.drawn++;
    forceContextLoss = () => graphics.ended++;
  } as never,
}));

let canvas: EventTarget;

class Canvas extends EventTarget {
  constructor() {
    super();
    // Keeps the newest canvas, on which the tests fire the events that a browser would.
    canvas = this;
  }

  transferToImageBitmap() {
    if (graphics.lost) throw new Error("WebGL context is lost");
    return {};
  }
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("OffscreenCanvas", Canvas);
});
afterEach(() => void vi.useRealTimers());

test("a picture that was lost on its way is drawn anew, and the context stays while views come and go", async () => {
  const context = openContext();
  const take = vi.fn();
  const leave = context.use(take);
  const picture = { width: 9, height: 9, scene: new Scene(), camera: new PerspectiveCamera() };
  context.draw(take, { ...picture, take });
  // Lost after the render but before the fence's timer runs: the picture goes back among those
  // asked for, and the restored event draws it.
  graphics.lost = true;
  await vi.advanceTimersByTimeAsync(1000);
  expect(take).not.toHaveBeenCalled();
  graphics.lost = false;
  canvas.dispatchEvent(new Event("webglcontextrestored"));
  await vi.advanceTimersByTimeAsync(1000);
  expect(take).toHaveBeenCalledOnce();

  leave();
  await vi.advanceTimersByTimeAsync(15_000);
  // Using it 15 s after the first leaving stops that countdown of 20 s, and leaving again at once
  // starts another. So nothing has ended 30 s after the first leaving, but it has 30 s after the
  // second.
  context.use(take)();
  await vi.advanceTimersByTimeAsync(15_000);
  expect(graphics.ended).toBe(0);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(graphics.ended).toBe(1);
});

test("a context that does not come back is told to whoever drew with it, and the next one is new", async () => {
  const context = openContext();
  const [lost, redraw] = [vi.fn(), vi.fn()];
  context.use(lost, { lost, redraw });
  canvas.dispatchEvent(new Event("webglcontextlost"));
  // Restored before the 5 s are over, so giving up is called off and `redraw` is told instead.
  canvas.dispatchEvent(new Event("webglcontextrestored"));
  await vi.advanceTimersByTimeAsync(10_000);
  expect([lost.mock.calls.length, redraw.mock.calls.length]).toEqual([0, 1]);
  expect(openContext()).toBe(context);
  canvas.dispatchEvent(new Event("webglcontextlost"));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(lost).toHaveBeenCalledOnce();
  expect(openContext()).not.toBe(context);
});
