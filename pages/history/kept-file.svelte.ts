import { Command } from "../kit/command.svelte";
import { settings } from "../server/transport";
import { copyable, keptMenu, reveal } from "./file-place";

/** How long a menu waits to hear where its file is, in milliseconds. */
const MENU_MS = 1500;

interface Kept {
  sha: string;
  /** What the file is to be called where it is saved. */
  name: string;
}

/** What a person does with a file that the server keeps. */
export class KeptFileDeeds {
  readonly saving = new Command("The file could not be saved");
  /** Where the last one was saved. */
  saved = $state("");

  readonly #file: () => Kept;
  #asked = 0;

  constructor(file: () => Kept) {
    this.#file = file;
  }

  async download(file = this.#file()): Promise<void> {
    if (this.saving.busy) return;
    this.saved = "";
    await this.saving.run(async () => {
      const { path, error } = await window.quarn.saveBlob(file.sha, file.name);
      if (error) throw new Error(error);
      this.saved = path;
    });
  }

  /** Lets the person choose from the system's own menu, for the file as it is shown now. */
  async menu(): Promise<void> {
    const file = this.#file();
    const asked = ++this.#asked;
    const place = await settings
      .locateFile({ sha256: file.sha }, { timeoutMs: MENU_MS })
      .catch(() => undefined);
    if (asked !== this.#asked) return;
    const chosen = await window.quarn.popUpMenu(keptMenu(place));
    if (chosen === "download") await this.download(file);
    else if (place && chosen === "copy") window.quarn.copyText(copyable(place));
    else if (place && chosen === "reveal") reveal(place);
  }
}
