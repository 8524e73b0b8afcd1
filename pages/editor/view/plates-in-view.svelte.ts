import { create } from "@bufbuild/protobuf";
import { tick, untrack } from "svelte";
import { RotationSchema } from "../../../protocol";
import { thresholdFor } from "../../../rules/support-kinds";
import { message } from "../../data/formats";
import { refusedHere } from "../../kit/floating/refused-here";
import { live } from "../../server/live.svelte";
import { Viewer } from "../../view3d/viewer";
import type { Editor } from "../editor";
import type { PartMove } from "../edits/part-edits";
import { check, type Problems } from "../engine-calls/check";
import { shown } from "../log-times";
import { BedScene } from "../scene/bed-scene";
import type {
  BedSceneEvents,
  Mode,
  PlaceChange,
  PlateLabel,
  SceneHint,
  Triple,
} from "../scene/records";
import { sliceCurrent, sliceFacts } from "../slicing/slice-facts.svelte";
import { type SupportSource, sourceOf } from "../supports/support-source";
import { specOf } from "./plate-specs";
import { warmParts } from "./read-ahead";

/** For so long after the queue was opened all of it stays in sight while its plates come, in ms. */
const WHOLE_MS = 4000;

/** What the view of a bed is given, and gives back. */
export interface ViewProps {
  readonly editor: Editor;
  mode: Mode;
  readonly overhangs: boolean;
  readonly supports: boolean;
  readonly onplate?: ((id: string) => void) | undefined;
  readonly onproblems?: ((problems: Problems) => void) | undefined;
}

/** The scene of a bed document: it shows the document's plates, and what is done there is done to them. */
export class PlatesInView {
  hint = $state.raw<SceneHint>();
  /** Why nothing can be drawn. */
  problem = $state("");
  /** The brush's radius in mm. */
  brush = $state(3);
  scene = $state.raw<BedScene>();
  readonly #props: ViewProps;
  /** Of the plates that are drawn. */
  #labels = $state.raw<PlateLabel[]>([]);

  readonly plates = $derived.by(() => this.#props.editor.selection.drawn);
  /** While there are no plates, those before are drawn, bare, and are none to tell of. */
  readonly labels = $derived.by(() => (this.plates.length > 0 ? this.#labels : []));
  /** By plate, while supports are shown: where those are from. */
  readonly sources: ReadonlyMap<string, SupportSource> = $derived.by(() => {
    const { editor, supports } = this.#props;
    const shown = supports ? this.plates : [];
    return new Map(
      shown.map((plate) => [
        plate.id,
        sourceOf(plate, editor.document.hasSaved(plate), sliceFacts),
      ]),
    );
  });
  readonly #specs = $derived.by(() => {
    const { editor } = this.#props;
    const numbers = new Map(editor.document.plates.map(({ id }, i) => [id, i + 1]));
    return this.plates.map((plate) => {
      const name = editor.queueView.arranging ? plate.title : `Plate ${numbers.get(plate.id)}`;
      const spec = specOf(plate, name, live.catalog);
      const slice = this.sources.get(plate.id)?.slice;
      return slice ? { ...spec, slice } : spec;
    });
  });
  readonly #count = $derived(this.plates.length);
  readonly #items = $derived(this.plates.flatMap(({ items }) => items));
  /** The support angle of the plate open. */
  readonly angle = $derived.by(() => {
    const { bed } = this.#props.editor.document;
    return bed ? thresholdFor(live.catalog, bed) : 30;
  });

  /** Called while the component is made. */
  constructor(props: ViewProps) {
    this.#props = props;
    // Apart, so that a change of one leaves the others alone.
    $effect(() => this.scene?.setOpen(props.editor.document.id));
    $effect(() => this.scene?.setPlates(this.#specs));
    $effect(() => props.editor.marks.placed.want(this.#items));
    $effect(() => this.scene?.setMarks(props.editor.marks.placed.shapes(this.#items)));
    $effect(() => this.scene?.editMark(props.editor.marks.placed.editing));
    $effect(() => this.scene?.setSelection(props.editor.selection.chosen));
    $effect(() => this.scene?.setMode(props.mode));
    $effect(() => this.scene?.showOverhangs(props.overhangs));
    $effect(() => this.scene?.showSupports(props.supports));
    $effect(() => this.scene?.setBrush(this.brush));
    $effect(() => this.#look());
    $effect(() => {
      void this.#timeLook();
    });
    $effect(() => this.#wantSlices());
    $effect(() => this.#warm());
  }

  /** Draws the plates in an element; gives back what ends that. */
  draw = (host: HTMLElement): (() => void) | undefined => {
    try {
      const viewer = untrack(() => new Viewer(host));
      viewer.lost = (why) => {
        this.problem = message(why);
      };
      const scene = untrack(() => new BedScene(viewer, this.#events()));
      this.scene = scene;
      return () => {
        this.scene = undefined;
        scene.dispose();
      };
    } catch (failure) {
      this.problem = message(failure);
      return undefined;
    }
  };

  #look(): void {
    const { scene } = this;
    const { look } = this.#props.editor.selection;
    if (!scene || !look) return;
    if (look.id) scene.framePlate(look.id);
    else if (this.#count > 0 && performance.now() - look.at < WHOLE_MS) scene.frame();
  }

  async #timeLook(): Promise<void> {
    const { scene } = this;
    const { selection } = this.#props.editor;
    const { look } = selection;
    if (!scene || !look || look.timed) return;
    look.timed = true;
    await scene.drawn(look.id);
    if (selection.look === look) void shown("open", look.at);
  }

  #wantSlices(): () => void {
    const { editor, supports } = this.#props;
    const sliced = (supports ? this.plates : []).filter((plate) =>
      sliceCurrent(plate, editor.document.hasSaved(plate)),
    );
    const ends = sliced.map((plate) => sliceFacts.want(plate));
    return () => {
      for (const end of ends) end();
    };
  }

  /** Reads the other plates' parts before one of them is opened. */
  #warm(): void {
    const { plates, bed } = this.#props.editor.document;
    const items = [bed, ...plates].flatMap((plate) => plate?.items ?? []);
    void warmParts(items.map(({ previewSha256 }) => previewSha256));
  }

  #events(): BedSceneEvents {
    const props = this.#props;
    return {
      select: (parts) => {
        props.editor.selection.chosen = parts;
      },
      change: (places) => untilShown(props.editor.edits.move(movesOf(places))),
      paint: (parts) => untilShown(props.editor.edits.paint(parts)),
      mark: async (part, id, _, place) => {
        await untilShown(props.editor.marks.markTo(part, id, place));
        // One that could not be moved goes back.
        props.editor.marks.placed.want(this.#items);
      },
      marking: (mark) => {
        props.editor.marks.placed.live = mark;
      },
      editingMark: (mark) => {
        props.editor.marks.placed.editing = mark;
      },
      markOn: (part, point, normal) => {
        void untilShown(props.editor.marks.markOnFace(part, vector(point), vector(normal)));
        props.mode = "move";
      },
      hint: (hint) => {
        this.hint = hint;
      },
      remove: (parts) => untilShown(props.editor.edits.remove(parts)),
      duplicate: (parts) => untilShown(props.editor.incoming.duplicate(parts)),
      escape: () => {
        props.mode = "move";
      },
      plate: (id) => props.onplate?.(id),
      labels: (labels) => {
        this.#labels = labels;
      },
      check,
      problems: (problems) => props.onproblems?.(problems),
    };
  }
}

/** Once the plates shown hold the edit, or the person has been told why they do not. */
async function untilShown(edit: Promise<unknown>): Promise<void> {
  await edit.catch(refusedHere);
  await tick();
}

function movesOf(places: PlaceChange[]): Map<string, PartMove> {
  return new Map(
    places.map(({ id, plate: bed, x, y, yaw, rotation }) => {
      const move: PartMove = { bed, x, y, yaw };
      if (rotation) {
        const { x, y, z, w } = rotation;
        move.rotation = create(RotationSchema, { x, y, z, w });
      }
      return [id, move];
    }),
  );
}

const vector = ([x, y, z]: Triple) => ({ x, y, z });
