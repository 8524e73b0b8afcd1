import { beingQueued } from "../../beds/being-queued";
import { track } from "../../data/analytics.svelte";
import { plural, sentence } from "../../data/formats";
import { router } from "../../data/router.svelte";
import { UnderWay } from "../../data/under-way";
import { holdWork } from "../../data/unsaved-work";
import { editorFor } from "../../editor/editors";
import { eachFile, sendPart } from "../../incoming/asked-parts";
import { Attempt } from "../../kit/attempt.svelte";
import { Command } from "../../kit/command.svelte";
import { toast } from "../../kit/floating/toasts.svelte";
import { leadOn } from "../../kit/lead-on";
import { fieldTypedIn } from "../../kit/meant-for-page";
import { toldElsewhere } from "../../kit/told-elsewhere";
import { live } from "../../server/live.svelte";
import { beds, folders, queue } from "../../server/transport";
import type { FileItem } from "../files/items";
import { folderItem, folderOf } from "./bed-items";
import type { BedList } from "./bed-list.svelte";

/** The import that is under way. It goes on when the page is left that it was asked for on. */
class Import {
  /** The name of the file being imported; empty when none is. */
  file = $state("");
}
const underWay = new Import();

/** The places where a folder is being made. */
const foldersMade = new UnderWay();

/** What a person does to beds and folders, and what there is to say of it. */
export class BedDeeds {
  /** The last change to them. */
  readonly last = new Command("That did not work");
  readonly #change = new Attempt();
  /** Why some beds were not queued. */
  note = $state("");
  /** Its page was left: what there is to say must be said elsewhere. */
  #left = false;
  readonly #list: BedList;

  constructor(list: BedList) {
    this.#list = list;
  }

  /** The last change takes long enough to say so. */
  get slow(): boolean {
    return this.#change.spinning;
  }

  /** Beds in these items are being queued, from here or from another page. */
  isQueuing(items: readonly FileItem[]): boolean {
    return beingQueued.any && beingQueued.has(...this.#list.bedsOf(items).map(({ id }) => id));
  }

  get importing(): string {
    return underWay.file;
  }

  leave(): void {
    this.#left = true;
  }

  /** Queues every bed that waits in some items. A refusal is passed on. */
  async queue(items: readonly FileItem[], ready: boolean): Promise<void> {
    if (this.isQueuing(items)) return;
    const { ids, notes } = this.#list.toQueue(items);
    this.last.forget();
    this.note = notes.join("; ");
    const [only = "", ...others] = ids;
    if (!only) return;
    const one = this.#list.beds.get(only)?.title ?? "the bed";
    const name = others.length > 0 ? plural(ids.length, "bed") : one;
    await beingQueued.run(ids, async () => {
      const send = () => queue.enqueue({ bedIds: ids, count: 1, later: !ready });
      await toldElsewhere(send, `${sentence(name)} could not be queued`);
      track("bed_queued", {
        beds: ids.length,
        from: items.some(({ folder }) => folder) ? "folder" : "beds",
      });
      toast({
        text: `Queued ${ready ? "ready" : "for later"}: ${name}`,
        onclick: () => router.go("/queue"),
      });
      await Promise.all([live.refreshBeds(ids), live.refreshQueue()]);
    });
  }

  /** Opens beds, with all plates of their sets. */
  open(items: readonly FileItem[]): void {
    const opened = this.#list.bedsOf(items);
    const [first] = opened;
    if (!first) return;
    const sets = [...new Set(opened.map(({ groupId }) => groupId))];
    router.go(`/bed/${first.id}${sets.length > 1 ? `?view=${sets.join(",")}` : ""}`);
  }

  /**
   * Says whether it was done; why it was not stands on the page.
   * @param only the beds it changes, where it changes nothing else
   */
  async #act(change: () => Promise<unknown>, only: readonly string[] = []): Promise<boolean> {
    const answer = this.last.run(change);
    this.#change.run(() => answer);
    const done = await answer;
    if (done) await live.refreshBeds(only);
    return done;
  }

  async newFolder(parent: string, name: string): Promise<string | undefined> {
    // It is listed late, and another one would get the same name.
    if (foldersMade.has(parent)) return undefined;
    let made = "";
    const make = async () => {
      const { folder } = await folders.createFolder({ name, parentId: folderOf(parent) });
      made = folderItem(folder?.id ?? "");
      this.#list.welcome(made);
    };
    const done = await foldersMade.run([parent], () => this.#act(make));
    return done ? made : undefined;
  }

  rename(item: string, name: string): Promise<boolean> {
    const id = folderOf(item);
    if (id !== item) return this.#act(() => folders.renameFolder({ id, name }));
    return this.#act(async () => {
      const editor = editorFor(id);
      await editor.edits.rename(id, name);
      await editor.document.savedInTheEnd();
    }, [id]);
  }

  move(items: readonly string[], to: string): Promise<boolean> {
    const isFolder = (item: string) => folderOf(item) !== item;
    const bedIds = items.filter((item) => !isFolder(item));
    const folderIds = items.filter(isFolder).map(folderOf);
    return this.#act(
      () => folders.move({ bedIds, folderIds, toFolderId: folderOf(to) }),
      folderIds.length > 0 ? [] : bedIds,
    );
  }

  /** Takes folders away. All that is in them moves up. */
  deleteFolders(items: readonly FileItem[]): Promise<boolean> {
    return this.#act(() =>
      Promise.all(items.map(({ id }) => folders.deleteFolder({ id: folderOf(id) }))),
    );
  }

  /** Makes beds of slicer projects, all in the folder that is open now. */
  async importProjects(): Promise<void> {
    const paths = await window.quarn.pickFiles("project");
    if (paths.length === 0) return;
    const folderId = folderOf(this.#list.shown.folder);
    this.note = "";
    holdWork(underWay, "parts");
    await this.last.run(() =>
      eachFile(paths, (path, name) => {
        underWay.file = name;
        return this.#import(path, folderId, paths.length === 1);
      }),
    );
    underWay.file = "";
    holdWork(underWay, "");
  }

  async #import(path: string, folderId: string, alone: boolean): Promise<void> {
    const { shown } = this.#list;
    const file = await sendPart(path);
    const { beds: made, folder } = await beds.importProject({ file, folderId });
    track("project_imported", { plates: made.length });
    await live.refreshBeds();
    const [first, ...others] = made;
    const toBed = () => router.go(`/bed/${first?.id}`);
    const isHere = !this.#left && folderOf(shown.folder) === folderId;
    const hasWaited = isHere && !fieldTypedIn();
    if (!hasWaited && first) leadOn(false, `Imported: ${underWay.file}`, toBed);
    else if (folder) shown.folder = folderItem(folder.id);
    else if (alone && first && others.length === 0) toBed();
  }
}
