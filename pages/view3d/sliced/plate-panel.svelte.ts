import { untrack } from "svelte";
import type { SliceSummary } from "../../../protocol";
import { message } from "../../data/formats";
import { live } from "../../server/live.svelte";
import { blobBytes } from "../../server/transport";
import { geometryOf } from "../supports/review";
import { drawnSlice, layersIn } from "./drawn-slice";
import { type Fit, PlateView } from "./plate-view";

/** All of one plate: another one has a panel of its own. */
export interface PlateAsked {
  slice: SliceSummary;
  /** The printer's model, for the bed under a plate that names none. */
  model?: string | undefined;
  /** The parts' colour when the slice has none. */
  color?: string | undefined;
  /** What the view takes in. */
  fit?: Fit | undefined;
  /** The plate's size where the catalogue knows none. */
  room?: { width: number; depth: number } | undefined;
}

let turns = Promise.resolve();
/** Views are made one a frame, so that a page full of them goes on answering meanwhile. */
function myTurn(): Promise<void> {
  const frame = () => new Promise<void>((done) => requestAnimationFrame(() => setTimeout(done)));
  turns = turns.then(frame);
  return turns;
}

const NOT_DRAWN = "The 3D view could not be drawn: ";

/** What a panel with a sliced plate shows, and the view that it keeps in step. */
export class PlatePanel {
  host = $state.raw<HTMLElement>();
  view = $state.raw<PlateView>();
  /** The parts have been read and are being drawn. */
  ready = $state(false);
  /** They have been seen once; until then the slice's picture is there. */
  seen = $state(false);
  /** There are overhangs to see. */
  patches = $state(false);
  /** The slicer made supports. */
  supports = $state(false);
  showing = $state(true);
  /** The layer that the person chose; all of them until then. */
  cut = $state(Number.POSITIVE_INFINITY);
  #top = $state(0);
  #tries = $state(0);
  #views = $state(0);
  /** Why something is not drawn. */
  #failed = $state({ view: "", parts: "", review: "" });

  readonly #asked: PlateAsked;
  readonly #drawn = $derived.by(() => {
    const { slice, model, room } = this.#asked;
    return drawnSlice(slice, live.catalog, model, room);
  });
  // Records come anew with every read: what is drawn follows only what they say.
  readonly #mesh = $derived(this.#drawn.mesh);
  readonly #review = $derived(this.#drawn.review);
  readonly #color = $derived.by(() => this.#drawn.color || this.#asked.color || "");
  readonly #fit = $derived.by(() => this.#asked.fit ?? "plate");

  layers = $derived(layersIn(this.#top, this.#drawn.layerHeight));
  layer = $derived(Math.min(this.cut, this.layers));
  height = $derived(this.layer * this.#drawn.layerHeight);
  problems = $derived(Object.values(this.#failed).filter(Boolean));

  /** To be made by a component, whose props it follows; `cube` is whether there is a view cube. */
  constructor(asked: PlateAsked, cube: boolean) {
    this.#asked = asked;
    $effect(() => this.#open(cube, this.#views));
    $effect(() => {
      const { width, depth, look } = this.#drawn;
      if (live.catalog || asked.room) this.view?.setPlate(width, depth, look);
    });
    $effect(() => this.view?.setColor(this.#color));
    $effect(() => this.view?.setFit(this.#fit));
    $effect(() => this.view?.setLayer(this.layer < this.layers ? this.height : undefined));
    $effect(() => this.#drawParts(this.#tries));
    $effect(() => this.#drawReview(this.#tries));
    $effect(() => this.view?.showSupports(this.showing));
    $effect(() => {
      if (!live.connected) return;
      untrack(() => {
        if (this.problems.length > 0) this.retry();
      });
    });
  }

  /** Reads again what could not be read, and opens the view again where there is none. */
  retry(): void {
    this.#tries++;
    if (!this.view) this.#views++;
  }

  #open(cube: boolean, _views: number): (() => void) | undefined {
    const { host } = this;
    if (!host) return undefined;
    let gone = false;
    const close = () => {
      gone = true;
      untrack(() => this.view)?.dispose();
      this.view = undefined;
    };
    const fail = (error: unknown) => {
      close();
      this.ready = false;
      this.seen = false;
      this.#failed.view = NOT_DRAWN + message(error);
    };
    const open = () => {
      if (gone) return;
      try {
        this.view = new PlateView(host, cube, () => (this.seen = true), fail);
        this.#failed.view = "";
      } catch (error) {
        fail(error);
      }
    };
    void myTurn().then(open);
    return close;
  }

  #drawParts(_tries: number): (() => void) | undefined {
    const { view } = this;
    if (!view || !this.#mesh) return undefined;
    return this.#read("parts", NOT_DRAWN, blobBytes(this.#mesh), (stl) => {
      view.setParts(stl);
      this.#top = view.top;
      this.ready = true;
    });
  }

  #drawReview(_tries: number): (() => void) | undefined {
    const { view } = this;
    if (!view) return undefined;
    const read = this.#review ? geometryOf(this.#review) : Promise.resolve(undefined);
    return this.#read("review", "The overhangs could not be drawn: ", read, (review) => {
      view.setReview(review);
      this.patches = (review?.findings.length ?? 0) > 0;
      this.supports = (review?.supports.length ?? 0) > 0;
      view.showSupports(this.showing);
    });
  }

  /** Has a file drawn once it is there; gives back what drops its answer. */
  #read<T>(
    what: "parts" | "review",
    failure: string,
    file: Promise<T>,
    draw: (file: T) => void,
  ): () => void {
    let overtaken = false;
    file
      .then((read) => {
        if (overtaken) return;
        draw(read);
        this.#failed[what] = "";
      })
      .catch((error) => {
        if (!overtaken) this.#failed[what] = failure + message(error);
      });
    return () => {
      overtaken = true;
    };
  }
}
