// The gallery by itself, for work on the widgets: `npx vite`, then open /kit/gallery/.
import { create } from "@bufbuild/protobuf";
import { mount } from "svelte";
import { PrinterSchema } from "../../../protocol";
import { TINTS } from "../../data/tags";
import { knowShop } from "../shop";
import "../theme.css";
import ToastHost from "../floating/ToastHost.svelte";
import Gallery from "./Gallery.svelte";

const printers = [
  { id: "1", name: "Workshop", model: "P1S", online: true },
  { id: "2", name: "Kitchen", model: "A1 mini" },
  { id: "3", name: "Attic", model: "X1C", broken: {} },
].map((printer) => create(PrinterSchema, printer));

// Comes before the mounts, so that the widgets have a shop from their first drawing.
knowShop({
  connected: true,
  heardAt: 0,
  printers,
  colors: undefined,
  // The ids count from 1 and TINTS from 0, so "1" gets TINTS[0]. An id that is no number finds
  // nothing there and gets "chart-1".
  tintOf: (id) => TINTS[Number(id) - 1] ?? "chart-1",
});
mount(Gallery, { target: document.body });
mount(ToastHost, { target: document.body });
