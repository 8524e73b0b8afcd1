import type { Component } from "svelte";
import Loaded from "../kit/Loaded.svelte";
import { OnDemand } from "../kit/on-demand.svelte";
import Printers from "../printers/Printers.svelte";
import { FileView, Plate3D } from "../view3d/on-demand";
import NoPage from "./NoPage.svelte";
import NoQuarn from "./NoQuarn.svelte";

/** A page's component and what it is given. */
interface Page {
  component: Component<Record<string, unknown>>;
  props: Record<string, unknown>;
}

/** The pages that are loaded before anybody has gone to them, once the window is idle. */
export const pagesAhead: { load(): Promise<void> }[] = [Plate3D, FileView];

/** A page whose code is loaded when it is first gone to, or while the window is idle. */
function later<Props extends object>(
  code: () => Promise<{ default: Component<Props> }>,
): OnDemand<Props> {
  const page = new OnDemand(code);
  pagesAhead.push(page);
  return page;
}

const Queue = later(() => import("../queue/Queue.svelte"));
const PrinterSetup = later(() => import("../setup/PrinterSetup.svelte"));
const Settings = later(() => import("../settings/Settings.svelte"));
const History = later(() => import("../history/History.svelte"));
const Uid = later(() => import("../history/Uid.svelte"));
const Job = later(() => import("../history/Job.svelte"));
const Library = later(() => import("../library/Library.svelte"));
/** The page of one bed, which the window keeps once it is built. */
export const BedPage = later(() => import("../bed/Bed.svelte"));

// Nobody's daily work, so it is never loaded ahead.
const Gallery = new OnDemand(() => import("../kit/gallery/Gallery.svelte"));

function page<Props extends object>(
  component: Component<Props> | OnDemand<Props>,
  props: Props,
): Page {
  const shown =
    component instanceof OnDemand
      ? { component: Loaded, props: { what: component, ...props } }
      : { component, props };
  return shown as unknown as Page;
}

const allPrints = (printerId = "") => page(History, { printerId });

/** The page of a route: by the first part of its path, from the parts after it and its query. */
const ROUTES: Record<string, (query: URLSearchParams, id?: string, part?: string) => Page> = {
  printers: (_, id) => page(Printers, { id }),
  queue: () => page(Queue, {}),
  library: (_, tab = "", id = "") => page(Library, { tab, id }),
  history: (query) => allPrints(query.get("printer") ?? undefined),
  job: (_, id) => (id ? page(Job, { id }) : allPrints()),
  uid: (_, uid) => (uid ? page(Uid, { uid }) : allPrints()),
  settings: (query, tab) =>
    tab === "printer-setup"
      ? page(PrinterSetup, { model: query.get("model") ?? "" })
      : page(Settings, {}),
  design: () => page(Gallery, {}),
};

const NEED_NO_QUARN = ["settings", "design"];

/** Nothing for a bed, whose page the window keeps. */
export function pageAt(
  [top = "printers", ...rest]: string[],
  query: URLSearchParams,
  usesQuarn: boolean,
) {
  if (!usesQuarn && !NEED_NO_QUARN.includes(top)) return page(NoQuarn, {});
  if (top === "bed") return undefined;
  return Object.hasOwn(ROUTES, top) ? ROUTES[top]?.(query, ...rest) : page(NoPage, {});
}
