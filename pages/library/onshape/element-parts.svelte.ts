/*
 * Lists the parts of the open element as cards, keeps what is chosen of them and adds that to a
 * target. The browser's place decides what is read. A studio's parts are read twice: the quick
 * list gives cards counted by name, and the slower one, with copies told apart, replaces them.
 * Cards, groups, chosen parts and total are derived from these reads and the picks. The picks are
 * made anew when another element is opened, so an adding holds on to those it began with.
 */
import { untrack } from "svelte";
import { SvelteSet } from "svelte/reactivity";
import { ElementType } from "../../../protocol";
import { Cancelled, SomeFailed } from "../../incoming/bringing.svelte";
import type { PartsTarget } from "../../incoming/parts-target";
import { Command } from "../../kit/command.svelte";
import { read } from "../../server/read.svelte";
import { onshape } from "../../server/transport";
import type { OnshapeBrowser } from "./browser.svelte";
import { folded, offered } from "./card-groups";
import { cardsOf } from "./cards";
import { kindsByName, kindsOf, takenName } from "./kinds";
import { Picks } from "./picks.svelte";
import { refOf } from "./ref-of";

/**
 * The parts of the element that is open, what is chosen of them, and their way to the target. Made
 * while the component that shows them is built.
 */
export class ElementParts {
  readonly #to: () => PartsTarget;
  readonly #browser: OnshapeBrowser;

  /**
   * Undefined until document, branch and element are all known; both reads then ask for nothing.
   */
  readonly #asked = $derived.by(() => {
    const { element, branch, place } = this.#browser;
    if (!element || !branch || !place.doc) return undefined;
    const { id: elementId, type: elementType } = element;
    const request = { documentId: place.doc.id, branch, elementId, elementType };
    return { key: `${place.doc.id}/${branch.id}/${elementId}`, request };
  });
  readonly isStudio = $derived.by(() => this.#browser.element?.type === ElementType.PART_STUDIO);

  readonly list = read(
    () => {
      const { key, request } = this.#asked ?? {};
      if (!request) return undefined;
      return { key: `onshape/parts/${key}`, load: () => onshape.listParts(request) };
    },
    { streamed: false, counted: true },
  );
  /** The parts of a studio once more, each copy with what it copies: that takes Onshape longer. */
  readonly #copies = read(
    () => {
      const { key, request } = this.#asked ?? {};
      if (!request || !this.isStudio) return undefined;
      const load = async () => (await onshape.listParts({ ...request, copies: true })).parts;
      return { key: `onshape/copies/${key}`, load };
    },
    { streamed: false, counted: true },
  );

  readonly #filters = $derived(this.list.data?.filters ?? []);
  readonly cards = $derived.by(() => {
    const parts = this.list.data?.parts ?? [];
    const { data: copies, problem } = this.#copies;
    // An assembly has no copies to wait for. If reading the copies fails, the quick list is taken
    // as final, so that the cards do not stay in checking for good.
    const isKnown = !this.isStudio || copies || problem;
    const kinds = isKnown ? kindsOf(copies ?? parts, this.isStudio) : kindsByName(parts);
    return cardsOf(kinds, this.#filters);
  });
  readonly toPrint = $derived(this.cards.filter(({ fold }) => !fold));
  readonly shutAway = $derived(folded(this.cards, this.#filters));
  readonly choices = $derived(offered(this.cards, this.#filters));

  /** Made anew for every element that is opened. */
  picks = $state.raw(new Picks(false));
  readonly chosen = $derived(this.picks.chosen(this.cards));
  readonly checking = $derived(this.chosen.some((card) => this.picks.way(card).checking));
  readonly total = $derived(this.chosen.reduce((sum, card) => sum + this.picks.count(card), 0));
  /** The filters whose parts are no longer shut away. */
  readonly opened = new SvelteSet<string>();
  readonly adding = new Command("The parts could not be added");

  constructor(browser: OnshapeBrowser, to: () => PartsTarget) {
    this.#browser = browser;
    this.#to = to;
    // A string, so that a new place object with the same document and element, as after a change
    // of branch, leaves the picks alone.
    const opened = $derived(`${browser.place.doc?.id}/${browser.place.element}`);
    $effect.pre(() => {
      void opened;
      // Whatever the target reads must not make this effect run again, or a change there would
      // throw away what is ticked.
      untrack(() => {
        this.picks = new Picks(to().counts);
        this.adding.forget();
      });
    });
  }

  toggle(filter: string): void {
    // Deleting tells whether the filter was there; if not, it is added.
    if (!this.opened.delete(filter)) this.opened.add(filter);
  }

  async add(): Promise<void> {
    // Held here because opening another element meanwhile puts new picks in place, and those must
    // not be touched when this adding ends.
    const { picks } = this;
    const to = this.#to();
    const { place, branch, element } = this.#browser;
    // The ways are settled now, as the cards may be grouped anew while the parts are on their way.
    const chosen = this.chosen.map((card) => ({ card, way: picks.way(card) }));
    if (chosen.length === 0 || this.adding.busy || !place.doc || !branch || !element) return;
    // Until the document has been read, its name is the one noted when it was opened.
    const name = this.#browser.document.data?.document?.name || place.doc.name;
    const open = { document: { id: place.doc.id, name }, branch, name: element.name };
    const parts = chosen.map(({ card, way }) => ({
      ref: refOf(way.parts[0], open),
      name: takenName(way),
      copies: picks.count(card),
    }));
    // The numbers are places in the list that was sent, which has the order of the chosen cards.
    // With [1] of two parts failed, the first is marked as added and the second stays ticked.
    const added = (failed: readonly number[]) => {
      for (const [i, { card, way }] of chosen.entries())
        if (!failed.includes(i)) picks.added(card, way);
    };
    await this.adding.run(async () => {
      try {
        await to.addOnshape(parts);
        added([]);
      } catch (failure) {
        // Cancelling is no failure: it ends quietly with the ticks as they were. Other failures
        // are thrown on, so that the command can show them.
        if (failure instanceof Cancelled) return;
        if (failure instanceof SomeFailed) added(failure.failed);
        throw failure;
      }
    });
  }
}
