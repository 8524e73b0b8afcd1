// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from "vitest";
import type { Navigation } from "../../bridge/navigation";
import { router } from "../data/router.svelte";
import { undoable } from "../data/undo";
import { toasts } from "../kit/floating/toasts.svelte";
import { onboarding } from "../setup/onboarding.svelte";
import { obey, toggleSearch } from "./commands";
import { selectAll } from "./edit-menu";
import { notifications } from "./notices/notifications.svelte";
import { HOME, opened } from "./opened/opened.svelte";
import { finder } from "./search/finder.svelte";
import { noteTyped } from "./typed-words";

/**
 * Stands in for the desktop bridge that the page finds as a global.
 */
const quarn = {
  closeWindow: vi.fn(),
  setOnboarding: vi.fn(),
  unsaved: vi.fn(),
  // Never settles, so no test goes on to what follows a sent file.
  sendFile: () => new Promise(() => {}),
};

beforeEach(() => {
  vi.stubGlobal("quarn", quarn);
  // The mock is shared by the tests, so its calls are cleared for those that count them.
  quarn.closeWindow.mockClear();
  for (const { id } of opened.tabs) opened.close(id);
});

test("nothing changes behind a file that is in front", () => {
  onboarding.take(undefined);
  // Each command is paired with a check of what it must have brought about. Search is toggled
  // twice on purpose: with a file in front again, the second toggle must leave it open too.
  const shows: [Navigation | (() => void), () => unknown][] = [
    ["/queue", () => router.path === "/queue"],
    ["/notifications", () => notifications.shown && router.path === "/queue"],
    [":onboarding", () => onboarding.open],
    [toggleSearch, () => finder.open],
    [toggleSearch, () => finder.open],
    [":back", () => router.path === "/queue"],
  ];
  for (const [command, done] of shows) {
    // Puts a file in front anew before each command, which must then bring the home tab forward.
    opened.open(["/a.stl"]);
    if (typeof command === "string") obey(command);
    else command();
    expect([opened.shown, done()], String(command)).toEqual([HOME, true]);
  }
  // The back step in the list only left the file and kept the path at /queue; this one, with no
  // file in front, moves the page.
  obey(":back");
  expect(router.path).toBe("/printers");
  opened.open(["/a.stl"]);
  // Going forward does nothing while a file is in front: the path stays and so does the file.
  obey(":forward");
  expect(router.path).toBe("/printers");
  expect(opened.shown).not.toBe(HOME);
});

test("the Edit menu does by mouse what its keys do to the page, and in a field only to its text", () => {
  const taken: string[] = [];
  const take = (event: KeyboardEvent) => {
    taken.push(`${event.ctrlKey || event.metaKey ? "held " : ""}${event.key}`);
    // Marks the key as handled, as a page with its own shortcut would.
    event.preventDefault();
  };
  addEventListener("keydown", take);
  // Must be cancelable, or defaultPrevented would stay false whatever the listener does.
  const begun = new Event("selectstart", { cancelable: true });
  document.body.addEventListener("selectstart", selectAll, { once: true });
  document.body.dispatchEvent(begun);
  expect(begun.defaultPrevented).toBe(true);
  obey(":delete");
  const field = document.createElement("textarea");
  document.body.append(field);
  field.focus();
  // With the field focused no Delete key reaches the page, so the list below holds just one.
  obey(":delete");
  field.remove();
  removeEventListener("keydown", take);
  expect(taken).toEqual(["held a", "Delete"]);
});

test("what is asked of the page in front is no step", () => {
  // The third route differs from the second only in its query, so one step back leads to /queue
  // and not to the plain /printers.
  for (const route of ["/queue", "/printers", "/printers?add=1"] as const) obey(route);
  expect(router.query.get("add")).toBe("1");
  obey(":back");
  expect(router.path).toBe("/queue");
});

test("a page does not go with what is typed in its sheet, unless the person says so", () => {
  onboarding.open = false;
  obey("/printers");
  document.body.innerHTML = '<div aria-modal="true"><input type="text"></div>';
  // A bare object is enough here, as the test supplies only the event's target.
  noteTyped({ target: document.querySelector("input") } as unknown as Event);
  obey("/queue");
  expect(router.path).toBe("/printers");
  // The refused move is offered in the newest toast, and clicking it carries the move out.
  toasts.list.at(-1)?.onclick?.();
  expect(router.path).toBe("/queue");
  // With the sheet gone, the next move needs no confirmation.
  document.body.innerHTML = "";
  obey("/printers");
  expect(router.path).toBe("/printers");
});

test("closing takes the shown file first, then the window", () => {
  opened.open(["/a.stl"]);
  obey(":close-tab");
  // The first close takes the tab and must not reach the window.
  expect([opened.tabs.length, quarn.closeWindow.mock.calls.length]).toEqual([0, 0]);
  obey(":close-tab");
  expect(quarn.closeWindow).toHaveBeenCalledOnce();
});

test("undo reaches the page that registered last, unless something is typed", () => {
  const undone: string[] = [];
  const page = (name: string) =>
    undoable(
      () => undone.push(name),
      () => undone.push(`${name} again`),
    );
  const leaveFirst = page("first");
  const leaveSecond = page("second");
  // The function that registering returns takes the page out again, so only the second is left to
  // answer.
  leaveFirst();
  obey(":undo");
  obey(":redo");
  expect(undone).toEqual(["second", "second again"]);

  // jsdom has no execCommand of its own, so the test supplies one.
  document.execCommand = vi.fn();
  document.body.innerHTML = '<input type="search"><input type="checkbox">';
  const [text, box] = document.querySelectorAll("input");
  text?.focus();
  obey(":undo");
  expect(document.execCommand).toHaveBeenCalledWith("undo");
  // A checkbox holds no typed text, so this undo goes to the page and adds the third entry.
  box?.focus();
  obey(":undo");
  // Now no page is registered, and a further undo adds nothing: the count stays at three.
  leaveSecond();
  obey(":undo");
  expect(undone).toHaveLength(3);
});
