import type { Component } from "svelte";
import Printers from "../printers/Printers.svelte";
import Queue from "../queue/Queue.svelte";
import Design from "./Design.svelte";
import Later from "./Later.svelte";

/** The page of one bed, which the window keeps once it is built. */
export { default as BedPage } from "./LaterBed.svelte";

/** A page's component and what it is given. */
export interface Page {
  component: Component<Record<string, unknown>>;
  props: Record<string, unknown>;
}

function page<Props extends object>(component: Component<Props>, props: Props): Page {
  return { component, props } as unknown as Page;
}

/** The page of a route: by the first part of its path, from the parts after it and its query. */
const ROUTES: Record<string, (query: URLSearchParams, id?: string, part?: string) => Page> = {
  printers: (_, id) => page(Printers, { id }),
  queue: () => page(Queue, {}),
  library: (_, tab, part) => {
    if (tab !== "parts")
      return page(Later, { title: "Beds", holds: "Your beds and their folders" });
    return part
      ? page(Later, { title: "Part", holds: "This part and its versions", id: part })
      : page(Later, { title: "Parts", holds: "The parts you put on beds" });
  },
  history: () => page(Later, { title: "History", holds: "The prints that have ended" }),
  job: (_, id) => page(Later, { title: "Print", holds: "This print and how it went", id }),
  uid: (_, id) => page(Later, { title: "Copy", holds: "This copy and its print", id }),
  settings: (_, tab) =>
    tab === "printer-setup"
      ? page(Later, { title: "Set up a printer", holds: "How to get a printer ready", id: tab })
      : page(Later, { title: "Settings", holds: "The settings of quarn and this computer" }),
  design: () => page(Design, {}),
};

/** Nothing for a bed, whose page the window keeps, and for a route that nobody knows. */
export function pageAt([top = "printers", ...rest]: string[], query: URLSearchParams) {
  return Object.hasOwn(ROUTES, top) ? ROUTES[top]?.(query, ...rest) : undefined;
}
