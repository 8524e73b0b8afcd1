// What the widgets use of a browser and jsdom leaves out, so that tests can mount them there.
if (typeof window !== "undefined") {
  const nothing = () => {};
  const done = () => ({ cancel: nothing, finished: Promise.resolve(), onfinish: null });
  window.ResizeObserver ??= class {
    observe = nothing;
    unobserve = nothing;
    disconnect = nothing;
  };
  window.matchMedia ??= (media) =>
    Object.assign(new EventTarget(), { matches: false, media }) as MediaQueryList;
  // It only says that it can't draw.
  HTMLCanvasElement.prototype.getContext = () => null;
  HTMLElement.prototype.showPopover ??= nothing;
  HTMLElement.prototype.hidePopover ??= nothing;
  Element.prototype.checkVisibility ??= function (this: Element) {
    return this.isConnected;
  };
  Element.prototype.scrollIntoView ??= nothing;
  Element.prototype.animate ??= done as unknown as Element["animate"];
}
