import type { Component } from "svelte";
import Design from "./Design.svelte";
import Later from "./Later.svelte";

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
  printers: (_, id) =>
    id
      ? page(Later, { title: "Printer", holds: "What this printer does, and its controls", id })
      : page(Later, { title: "Printers", holds: "Every printer, and what it does now" }),
  queue: () => page(Later, { title: "Queue", holds: "The prints that wait for a printer" }),
  library: (_, tab, part) => {
    if (tab !== "parts") return page(Later, { title: "Beds", holds: "Every bed and its folder" });
    return part
      ? page(Later, { title: "Part", holds: "A part of the library, with its versions", id: part })
      : page(Later, { title: "Parts", holds: "The parts that go on beds" });
  },
  history: () => page(Later, { title: "History", holds: "Every print that has ended" }),
  job: (_, id) => page(Later, { title: "Print", holds: "How this print went", id }),
  uid: (_, id) => page(Later, { title: "Copy", holds: "The print this copy came from", id }),
  settings: (_, tab) =>
    tab === "printer-setup"
      ? page(Later, { title: "Set up a printer", holds: "How a printer is made ready", id: tab })
      : page(Later, { title: "Settings", holds: "What can be set for quarn and this computer" }),
  design: () => page(Design, {}),
};

/** Nothing for a bed, whose page the window keeps, and for a route that nobody knows. */
export function pageAt([top = "printers", ...rest]: string[], query: URLSearchParams) {
  return Object.hasOwn(ROUTES, top) ? ROUTES[top]?.(query, ...rest) : undefined;
}
