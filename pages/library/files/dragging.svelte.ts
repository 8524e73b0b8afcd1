/** Names what is dragged; other programs and windows take nothing of it. */
export const DRAGGED = "application/x-mac-files";

/**
 * A drag of items onto a folder. What a drag carries cannot be read before it is dropped, so the
 * ids are kept here, and a drag that did not begin here finds none.
 */
export class Dragging {
  /** The folder under the pointer that would take them; empty for the top. */
  hot = $state<string>();
  ids = $state.raw<readonly string[]>([]);
  /** The one of them that the pointer took. */
  held = $state<string>();
  readonly #allowed: (ids: readonly string[], to: string) => boolean;
  readonly #move: (ids: string[], to: string) => void;

  constructor(
    allowed: (ids: readonly string[], to: string) => boolean,
    move: (ids: string[], to: string) => void,
  ) {
    this.#allowed = allowed;
    this.#move = move;
  }

  start({ dataTransfer }: DragEvent, held: string, ids: readonly string[]): void {
    if (!dataTransfer) return;
    this.held = held;
    this.ids = ids;
    dataTransfer.effectAllowed = "move";
    dataTransfer.setData(DRAGGED, JSON.stringify(ids));
  }

  /** `to` is the folder under the pointer, or undefined where there is none. */
  over(event: DragEvent, to: string | undefined): void {
    const takes = to !== undefined && this.ids.length > 0 && this.#allowed(this.ids, to);
    this.hot = takes ? to : undefined;
    if (!takes || !event.dataTransfer) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "move";
  }

  drop(event: DragEvent): void {
    const { ids, hot } = this;
    this.end();
    if (hot === undefined) return;
    event.preventDefault();
    // The list may have changed since the pointer came here.
    if (this.#allowed(ids, hot)) this.#move([...ids], hot);
  }

  end(): void {
    this.ids = [];
    this.held = undefined;
    this.hot = undefined;
  }
}
