/*
 * Keeps one drawing for each mark, by part and then by id, and brings them in line with the shapes
 * handed in: new ones are made, known ones shown again, missing ones disposed of. Which mark is
 * outlined is remembered apart from the drawings, so it may be named before it is drawn. Changes
 * to a drawing end in the redraw callback.
 */
import type { Object3D } from "three";
import type { MarkPlace } from "../../../../protocol";
import type { MarkShape } from "../../marks/item-marks.svelte";
import type { Box } from "../../marks/mark-place";
import { MarkDrawing } from "./mark-drawing";
import type { MarkName } from "./mark-reports";

/**
 * Two absent names count as the same; an empty id is an id like others.
 */
export const isSame = (a: MarkName | undefined, b: MarkName | undefined) =>
  a?.item === b?.item && a?.id === b?.id;

/** The marks drawn on parts. */
export class MarkLayer {
  readonly #redraw: () => void;
  /** By part, its marks by their ids. */
  readonly #drawn = new Map<string, Map<string, MarkDrawing>>();
  #edited: MarkName | undefined;

  constructor(redraw: () => void) {
    this.#redraw = redraw;
  }

  get items(): string[] {
    return [...this.#drawn.keys()];
  }

  /** Draws all marks of a part, and takes away those that are gone. */
  show(part: Object3D, item: string, shapes: readonly MarkShape[]): void {
    const drawn = this.#drawn.get(item) ?? new Map<string, MarkDrawing>();
    this.#drawn.set(item, drawn);
    let changed = false;
    for (const shape of shapes) {
      const { id } = shape;
      const known = drawn.get(id);
      const drawing = known ?? new MarkDrawing();
      if (!known) {
        drawn.set(id, drawing);
        // The mark may have been chosen for editing before it had a drawing.
        drawing.edited = isSame(this.#edited, shape);
      }
      if (drawing.show(part, shape)) changed = true;
    }
    for (const [id, drawing] of drawn) {
      if (shapes.some((shape) => shape.id === id)) continue;
      drawing.dispose();
      drawn.delete(id);
      changed = true;
    }
    if (changed) this.#redraw();
  }

  /** Outlines one mark, or none. */
  edit(mark: MarkName | undefined): void {
    this.#at(this.#edited, (drawing) => {
      drawing.edited = false;
    });
    // Set only after the old outline is off, as the call above finds the old drawing by this
    // field.
    this.#edited = mark;
    this.#at(mark, (drawing) => {
      drawing.edited = true;
    });
  }

  /** Lays a mark elsewhere or larger with the picture it has. */
  carry(mark: MarkName, place: MarkPlace, box: Box): void {
    // The shape is not stored here, so the next `show` lays the mark back to whatever place it is
    // given.
    this.#at(mark, (drawing) => drawing.lay(place, box));
  }

  forget(item: string): void {
    for (const drawing of this.#drawn.get(item)?.values() ?? []) drawing.dispose();
    if (this.#drawn.delete(item)) this.#redraw();
  }

  dispose(): void {
    // `items` is a copy, so forgetting a part does not disturb the loop.
    for (const item of this.items) this.forget(item);
  }

  #at(mark: MarkName | undefined, change: (drawing: MarkDrawing) => void): void {
    const drawing = mark && this.#drawn.get(mark.item)?.get(mark.id);
    if (!drawing) return;
    change(drawing);
    this.#redraw();
  }
}
