/*
 * Follows a person through their Onshape folders, documents, branches and elements, and asks the
 * server for what the present place needs. The place is one object, replaced whole at each step
 * and written to storage. The reads hang on it in a chain: the document gives the branch, the
 * branch gives the elements, and among these the open one is found. A read whose function returns
 * undefined asks for nothing, so the chain waits until Onshape can be reached. What is typed
 * passes through a pause, and then is either a link to go to or a search.
 */
import type { Attachment } from "svelte/attachments";
import { BranchKind, ElementType, type OnshapeBranch } from "../../../protocol";
import { linkOf, type OnshapePlace, PLACE_KEY, placeOf } from "../../data/onshape-links";
import { recallJson, remember } from "../../data/page-storage";
import { ScrollPlaces } from "../../kit/scroll-places";
import { read } from "../../server/read.svelte";
import { onshape } from "../../server/transport";
import { Reach } from "./reach.svelte";

/** The pause after the last key before what was typed is searched for. */
const PAUSE_MS = 250;
const LOOK_AGAIN_MS = 5 * 60_000;

const TOP: OnshapePlace = { folder: "", branch: "", kind: "", element: "" };

/**
 * Laid over the top place, so that fields missing from what was stored are empty. Anything that is
 * not an object gives the top.
 */
function keptPlace(): OnshapePlace {
  const kept = recallJson(PLACE_KEY);
  return kept instanceof Object ? { ...TOP, ...kept } : TOP;
}

/** Where a person stands in their Onshape documents. Made while the component that shows it is built. */
export class OnshapeBrowser {
  readonly reach = new Reach();

  #place = $state.raw(keptPlace());
  mode = $state<"folders" | "recent">("folders");
  /** As typed. */
  query = $state("");
  /**
   * What is searched for now; it trails the typed text by the pause.
   */
  #asked = $state("");

  readonly searching = $derived(this.#asked.trim() !== "");
  /** A folder is listed, not the documents found or changed lately. */
  readonly inFolder = $derived(this.mode === "folders" && !this.searching);
  /**
   * Either a document is being chosen or one is open, so the lists and the document's contents are
   * not asked for together.
   */
  readonly #choosing = $derived(this.reach.ready && !this.#place.doc);
  readonly #doc = $derived(this.reach.ready ? this.#place.doc : undefined);

  readonly documents = read(
    () => {
      if (!this.#choosing || this.inFolder) return undefined;
      const query = this.#asked;
      const load = async () => (await onshape.listDocuments({ query })).documents;
      return { key: `onshape/documents/${query}`, load };
    },
    { streamed: false, counted: true, keep: () => "documents", every: LOOK_AGAIN_MS },
  );

  readonly folder = read(
    () => {
      if (!this.#choosing || !this.inFolder) return undefined;
      const folderId = this.#place.folder;
      return { key: `onshape/folder/${folderId}`, load: () => onshape.listFolder({ folderId }) };
    },
    { streamed: false, counted: true, every: LOOK_AGAIN_MS },
  );

  readonly document = read(
    () => {
      if (!this.#doc) return undefined;
      const document = linkOf(this.#place);
      return { key: `onshape/document/${document}`, load: () => onshape.getDocument({ document }) };
    },
    { streamed: false, counted: true, keep: () => this.#place.doc?.id ?? "" },
  );

  /**
   * With no branch in the place, the document's default workspace is taken, or else the first
   * branch. A branch that is named but not found gives undefined instead of another one, and that
   * is how a lost link is noticed.
   */
  readonly branch = $derived.by(() => {
    const { branches = [], linkedBranch, document } = this.document.data ?? {};
    const id = this.#place.branch || document?.defaultWorkspaceId;
    const named = [...branches, linkedBranch].find((branch) => branch?.id === id);
    return named ?? (this.#place.branch ? undefined : branches[0]);
  });
  /**
   * A branch known from the link alone is put in front, so that the open branch is among those to
   * choose from.
   */
  readonly branches: readonly OnshapeBranch[] = $derived.by(() => {
    const { branches = [] } = this.document.data ?? {};
    const { branch } = this;
    return branch && !branches.includes(branch) ? [branch, ...branches] : branches;
  });
  /** The document has not, or no longer, what the link to it names. */
  readonly lost = $derived(
    Boolean(this.#place.branch && !this.branch && this.document.loaded) &&
      !this.document.kept &&
      !this.document.problem,
  );

  readonly contents = read(
    () => {
      const { branch } = this;
      const documentId = this.#doc?.id;
      if (!documentId || !branch) return undefined;
      const load = async () => (await onshape.listElements({ documentId, branch })).elements;
      return { key: `onshape/elements/${documentId}/${branch.id}`, load };
    },
    { streamed: false, counted: true },
  );
  /** The part studios and assemblies of the document. */
  readonly elements = $derived(
    this.contents.data?.filter(
      ({ type }) => type === ElementType.PART_STUDIO || type === ElementType.ASSEMBLY,
    ),
  );
  readonly element = $derived(this.elements?.find(({ id }) => id === this.#place.element));

  constructor() {
    // Every change of the text clears the timer of the one before. Reading whether Onshape is
    // ready here makes the effect run again when it becomes so, and text typed earlier is then
    // searched for.
    $effect(() => {
      const { query } = this;
      if (!this.reach.ready) return undefined;
      const pause = setTimeout(() => this.#search(query), PAUSE_MS);
      return () => clearTimeout(pause);
    });
  }

  readonly #left = new ScrollPlaces();

  /** Each list of documents comes back where it was left. */
  readonly keepScroll: Attachment<HTMLElement> = (list) => {
    // The prefix keeps a search apart from a folder's id. As the attachment reads the place and
    // the search, it runs again when another list is shown.
    const listed = this.inFolder ? this.#place.folder : `documents ${this.#asked}`;
    return this.#left.at(listed)(list);
  };

  get place(): OnshapePlace {
    return this.#place;
  }

  /**
   * A new object is needed, since raw state does not notice a change to a field.
   */
  #go(to: Partial<OnshapePlace>): void {
    this.#place = { ...this.#place, ...to };
    remember(PLACE_KEY, JSON.stringify(this.#place));
  }

  #search(text: string): void {
    const linked = placeOf(text, this.#place.folder);
    if (linked) {
      this.#go(linked);
      this.query = "";
    }
    // Copies the field, not the text passed in: after a link the field is empty, which ends a
    // search that was on.
    this.#asked = this.query;
  }

  openFolder(folder: string): void {
    this.#go({ folder });
  }

  openDocument({ id, name }: { id: string; name: string }): void {
    // Starting from the top place drops the branch and element of the document before; the folder
    // stays, for the way back.
    this.#go({ ...TOP, folder: this.#place.folder, doc: { id, name } });
  }

  openElement(element: string): void {
    this.#go({ element });
  }

  openBranch({ id, kind }: OnshapeBranch): void {
    this.#go({ branch: id, kind: kind === BranchKind.VERSION ? "v" : "w" });
  }

  /** From an element to its document, from that to the documents. */
  back(): void {
    // An element that is not found, or not listed yet, counts as none, and the step then leaves
    // the document.
    if (this.element) this.#go({ element: "" });
    else this.#go({ ...TOP, folder: this.#place.folder, doc: undefined });
  }
}
