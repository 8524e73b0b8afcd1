/*
 * Replaces what the page sees of visibility, focus and animation frames with the state held in
 * `end.state`. The getters read it at each call; a "state" message swaps it and then raises the
 * matching events. The other way, the title and, on screen, Chromium's real focus changes are told
 * over the link.
 */
import type { Link, PageFacts } from "./messages";

/** Has the page stand as its window does: Chromium calls every page visible and focused. */
export function standAsWindow({ end, tell, take }: Link, facts: PageFacts): void {
  Object.defineProperties(Document.prototype, {
    visibilityState: { get: () => (end.state.visible ? "visible" : "hidden"), configurable: true },
    hidden: { get: () => !end.state.visible, configurable: true },
  });
  Document.prototype.hasFocus = () => end.state.focused;

  const { requestAnimationFrame: request, cancelAnimationFrame: cancel } = window;
  const frames = new Map<number, FrameRequestCallback>();
  let lastFrame = 0;
  window.requestAnimationFrame = (run) => {
    if (end.state.visible) return request(run);
    // Held frames count down from -1, so they never share an id with Chromium's positive ones, and
    // cancelling can tell the two apart.
    frames.set(--lastFrame, run);
    return lastFrame;
  };
  window.cancelAnimationFrame = (id) => {
    if (!frames.delete(id)) cancel(id);
  };

  take("state", ({ state }) => {
    const before = end.state;
    // Set before the events go out, so that their listeners already read the new state.
    end.state = state;
    if (before.visible !== state.visible) {
      document.dispatchEvent(new Event("visibilitychange", { bubbles: true }));
      if (state.visible) {
        for (const run of frames.values()) request(run);
        frames.clear();
      }
    }
    if (before.focused !== state.focused) {
      window.dispatchEvent(new FocusEvent(state.focused ? "focus" : "blur"));
    }
  });

  const onFocus = (event: FocusEvent) => {
    // The events dispatched above are untrusted and reach the page; Chromium's own stop here.
    // Focus moving between elements also passes this capturing listener, hence the check of the
    // target.
    if (!event.isTrusted || event.target !== window) return;
    event.stopImmediatePropagation();
    if (facts.onScreen) tell({ kind: "focus", has: event.type === "focus" });
  };
  window.addEventListener("focus", onFocus, true);
  window.addEventListener("blur", onFocus, true);
  if (facts.onScreen) window.addEventListener("beforeunload", (event) => event.preventDefault());

  const tellTitle = () => tell({ kind: "title", title: document.title });
  // Before this event there may be no head to observe.
  window.addEventListener("DOMContentLoaded", () => {
    if (document.title) tellTitle();
    const watch = { childList: true, subtree: true, characterData: true };
    new MutationObserver(tellTitle).observe(document.head, watch);
  });
}
