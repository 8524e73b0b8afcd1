import { track } from "../data/analytics.svelte";
import { showOnshape } from "../data/onshape-links";
import { router } from "../data/router.svelte";
import { ontoBed } from "../editor/editors";
import { Command } from "../kit/command.svelte";
import { refusedHere } from "../kit/floating/refused-here";
import { live } from "../server/live.svelte";
import { beds } from "../server/transport";

const isNewBed = () => router.parts.join("/") === "bed/new";

/** Makes the bed that /bed/new asks for, and leads on to it. */
export class NewBed {
  readonly making = new Command("The bed could not be made");
  /** The one made last. */
  made = "";

  /** Called at every arrival; one that comes while a bed is being made gets that one. */
  async make(): Promise<void> {
    if (this.making.busy) return;
    await this.making.run(async () => {
      // Another link may have asked for another bed meanwhile.
      for (let path = ""; isNewBed() && path !== router.path; ) {
        path = router.path;
        const id = await this.#madeFor(router.query);
        this.made = id;
        if (router.path === path) router.replace(`/bed/${id}`);
      }
    });
  }

  /** A bed in the folder, and with the part, that a route names. */
  async #madeFor(query: URLSearchParams): Promise<string> {
    const link = query.get("onshape");
    if (link !== null) showOnshape(link);
    const { bed } = await beds.createBed({ folderId: standing(query.get("folder")) });
    const { id = "" } = bed ?? {};
    track("bed_made");
    const entry = query.get("entry");
    if (entry)
      ontoBed(id)
        .addEntries([{ id: entry, name: "the part" }])
        .catch(refusedHere);
    return id;
  }
}

/** A folder that is there; the top in the place of one that was deleted meanwhile. */
function standing(folder: string | null): string {
  const isGone = live.foldersKnown && !live.folders.some(({ id }) => id === folder);
  return isGone ? "" : (folder ?? "");
}
