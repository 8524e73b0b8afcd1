import { create } from "@bufbuild/protobuf";
import { isScadFile, isZipFile } from "../../../bridge/file-names";
import type { UploadResult } from "../../../bridge/records";
import type { PartMesh } from "../../../geometry/part-mesh";
import { type FileRef, FileRefSchema, type OpenedFile } from "../../../protocol";
import { message } from "../../data/formats";
import { front } from "../../kit/told-elsewhere";
import { live } from "../../server/live.svelte";
import { library } from "../../server/transport";
import { partOf } from "../../view3d/on-demand";

/** The tab that holds everything but opened files. */
export const HOME = "home";

/** One of the 3D files found in an opened file. */
export class Look {
  readonly file: OpenedFile;
  readonly name: string;
  state = $state<"waiting" | "reading" | "ready" | "failed">("waiting");
  part = $state.raw<PartMesh>();
  /** Why it cannot be drawn. */
  error = $state("");
  /** Whether it goes on a bed, where there is a choice. */
  ticked = $state(true);

  constructor(file: OpenedFile) {
    this.file = file;
    this.name = file.inside || (file.file?.name ?? "");
  }

  /** Reads what is to be drawn, unless it has been. */
  async preview(): Promise<void> {
    if (this.state === "reading" || this.state === "ready") return;
    this.state = "reading";
    try {
      const { previewSha256 } = await library.previewFile({ file: this.file.file });
      this.part = await partOf(previewSha256);
      this.state = "ready";
    } catch (error) {
      this.error = message(error);
      this.state = "failed";
    }
  }
}

let serial = 0;

/** A file opened from outside, in its tab. */
export class FileTab {
  readonly id = `file-${++serial}`;
  readonly path: string;
  readonly name: string;
  readonly zip: boolean;
  readonly scad: boolean;
  /** "missing": only OpenSCAD could read it, and this computer has none. */
  phase = $state<"reading" | "ready" | "failed" | "missing">("reading");
  error = $state("");
  looks = $state.raw<Look[]>([]);
  /** Which of the looks is in view. */
  shown = $state(0);
  /** The hash of the file that the looks are of. */
  #sha = "";
  #loads = 0;

  constructor(path: string) {
    this.path = path;
    this.name = path.split(/[/\\]/).at(-1) ?? path;
    this.zip = isZipFile(this.name);
    this.scad = isScadFile(this.name);
  }

  get look(): Look | undefined {
    return this.looks[this.shown];
  }
  get hasFailed(): boolean {
    return this.phase === "failed" || this.look?.state === "failed";
  }
  get busy(): boolean {
    return this.phase === "reading" || this.look?.state === "reading";
  }
  /** What goes on a bed. */
  get chosen(): Look[] {
    return this.zip ? this.looks.filter(({ ticked }) => ticked) : this.looks;
  }

  /** Reads the file as it is now. One that is as it was keeps what was ticked in it. */
  async load(): Promise<void> {
    const load = ++this.#loads;
    this.phase = "reading";
    this.error = "";
    try {
      const file = await this.#send();
      const isOld = file?.sha256 === this.#sha;
      const looks = !file || isOld ? this.looks : await looksIn(file, this.name);
      // It was opened again meanwhile, and may be another by now.
      if (load !== this.#loads) return;
      if (!isOld) this.shown = 0;
      this.#sha = file?.sha256 ?? "";
      this.looks = looks;
      this.phase = file ? "ready" : "missing";
      if (file) await this.look?.preview();
    } catch (error) {
      if (load !== this.#loads) return;
      this.error = message(error);
      this.phase = "failed";
    }
  }

  /** Nothing when it takes OpenSCAD, which is not here. */
  async #send(): Promise<FileRef | undefined> {
    if (!this.scad) return fileRef(await window.quarn.sendFile(this.path));
    const { file, error } = await window.quarn.renderScad(this.path);
    if (error) throw new Error(error);
    return file && fileRef(file);
  }

  show(index: number): void {
    if (!this.looks[index]) return;
    this.shown = index;
    void this.look?.preview();
  }
}

async function looksIn(file: FileRef, name: string): Promise<Look[]> {
  const { files } = await library.openFile({ file });
  if (files.length === 0) throw new Error(nothingIn(name));
  return files.map((found) => new Look(found));
}

/** What can be opened, for whoever tried something else. */
const OPENS = "quarn opens STL, 3MF, STEP, OBJ, AMF, glTF and FBX files, and zips of them.";

const nothingIn = (name: string) => `There are no 3D files in ${name}. ${OPENS}`;

const fileRef = ({ size, ...file }: UploadResult) =>
  create(FileRefSchema, { ...file, size: BigInt(size) });

/** So many files are read at once. A folder full of them would hold up the one that is looked at. */
const AT_ONCE = 4;

/** The files opened from outside, each in a tab of the window. */
export class Opened {
  tabs = $state.raw<FileTab[]>([]);
  #shown = $state(HOME);
  /** Those that are yet to be read. */
  #waiting: FileTab[] = [];
  #reading = 0;

  constructor() {
    front.tab = HOME;
    // A file may come in while the server is away.
    live.onConnected(() => {
      this.#read(this.tabs.filter(({ hasFailed }) => hasFailed));
    });
  }

  /** The tab in front. */
  get shown(): string {
    return this.#shown;
  }
  set shown(id: string) {
    this.#shown = id;
    front.tab = id;
    this.#read();
  }

  /** Reads each file into a tab, which it may have already, and shows the last. */
  open(paths: string[]): void {
    for (const path of paths) {
      let tab = this.tabs.find((other) => other.path === path);
      if (!tab) {
        tab = new FileTab(path);
        this.tabs = [...this.tabs, tab];
      }
      this.#waiting.push(tab);
    }
    const last = this.tabs.find(({ path }) => path === paths.at(-1));
    if (last) this.shown = last.id;
  }

  /** Reads these and all that wait, a few at a time; the one in front waits for none. */
  #read(more: FileTab[] = []): void {
    this.#waiting.push(...more);
    for (;;) {
      const front = this.#waiting.findIndex(({ id }) => id === this.shown);
      if (front < 0 && this.#reading >= AT_ONCE) return;
      const [tab] = this.#waiting.splice(Math.max(front, 0), 1);
      if (!tab) return;
      this.#reading++;
      void tab.load().then(() => {
        this.#reading--;
        this.#read();
      });
    }
  }

  show(id: string): void {
    this.shown = id;
  }

  close(id: string): void {
    const place = this.tabs.findIndex((tab) => tab.id === id);
    if (place < 0) return;
    this.tabs = this.tabs.toSpliced(place, 1);
    this.#waiting = this.#waiting.filter((tab) => tab.id !== id);
    if (this.shown === id) this.shown = (this.tabs[place] ?? this.tabs.at(-1))?.id ?? HOME;
  }
}

export const opened = new Opened();
