/** The plain records that cross the bridge. */

/** Bytes with a buffer of their own, which a page may hand on to a worker. */
export type Bytes = Uint8Array<ArrayBuffer>;

/** What a page knows of the computer it runs on. */
export interface ComputerFacts {
  /** True while signed in to the account service. */
  account?: boolean;
  /** The address of the quarn in use; empty when none. */
  server: string;
  /** This computer's name, as the quarn knows it. */
  device: string;
  configured: boolean;
  hosting: boolean;
  /** "darwin", "win32" or "linux". */
  platform: string;
  /** "#" and six hexadecimal digits; empty when the system gives none. */
  accent: string;
  version: string;
  /** The server program is also a command of this person's terminal. */
  hasCommand?: boolean;
}

/** A quarn that answered on the local network. */
export interface FoundQuarn {
  address: string;
  /** May be empty. */
  id: string;
  name: string;
  /** May be empty. */
  version: string;
}

/** A folder of this computer where parts are likely to lie. */
export interface Place {
  name: string;
  path: string;
  /** A name of the pages' icon set. */
  icon: string;
}

export interface FolderEntry {
  name: string;
  path: string;
  folder: boolean;
  /** In bytes; 0 for a folder. */
  size: number;
  /** In milliseconds since 1970. */
  modified: number;
}

export interface FolderListing {
  path: string;
  /** The folder itself, where links lead to it. */
  real: string;
  /** Empty at a root. */
  parent: string;
  entries: FolderEntry[];
  /** Why the folder could not be read; empty when it was. */
  error: string;
}

/** A file of this computer that is now in the quarn's file store. */
export interface UploadResult {
  name: string;
  sha256: string;
  size: number;
  path: string;
  device: string;
}

/**
 * What a page holds that the server does not have yet: edits, or else a request such as to queue a print,
 * or else parts that it brings in, or else words in a field that a person still types in.
 */
export type UnsavedWork = "" | "edits" | "requests" | "parts" | "words";

/** Exactly one member is there: no OpenSCAD on this computer, why it made no mesh, or the mesh. */
export type ScadResult =
  | { missing: true; error?: undefined; file?: undefined }
  | { missing?: undefined; error: string; file?: undefined }
  | { missing?: undefined; error?: undefined; file: UploadResult };

export interface SavedBlob {
  /** Empty when cancelled or failed. */
  path: string;
  /** Empty unless it failed. */
  error: string;
}

export interface CacheUse {
  bytes: number;
  files: number;
}

/** A list as a page last kept it on disk. */
export interface KeptCopy {
  /** When it was last known to be current, in milliseconds since 1970. */
  at: number;
  bytes: Bytes;
}

export interface Copies {
  /** Whose copies these are; empty while the computer uses no quarn. */
  owner: string;
  lists: Record<string, KeptCopy>;
}

export interface MenuItem {
  id: string;
  label: string;
  /** True when absent. */
  enabled?: boolean;
}

export interface OnshapeLogin {
  state: "checking" | "signed-in" | "signed-out";
  /** The signed-in person, or the one remembered; may be empty. */
  name: string;
  /** Onshape ended a login that this computer had. */
  ended: boolean;
  /** A password is kept to sign in again with. */
  kept: boolean;
}

/** One request to Onshape, from its joining the queue until it is answered. Times are 0 until then. */
export interface OnshapeQueued {
  id: number;
  /** Words for the kind of request. */
  what: string;
  method: string;
  path: string;
  picture: boolean;
  background: boolean;
  asked: number;
  sent: number;
  answered: number;
  status: number;
}

export interface OnshapeQueueSnapshot {
  /** With Onshape at this moment. */
  now?: OnshapeQueued;
  /** In the order in which they will be sent. */
  waiting: OnshapeQueued[];
  /** Newest first. */
  done: OnshapeQueued[];
  /** What Onshape asked not to be asked again before `until`. */
  held: { what: string; until: number }[];
  /** Since the queue was last idle. */
  burst: { done: number; total: number };
  gapMs: number;
}

export type OnboardingStep =
  "welcome" | "studio" | "network" | "printer" | "ready" | "code" | "extras" | "done";

/** The printer picked in the set-up walk-through. */
export interface PickedPrinter {
  serial: string;
  name: string;
  model: string;
  host: string;
  lanOnly: boolean;
  /** It has been added to the quarn. */
  added: boolean;
  /** Typed in rather than picked from those found. */
  byAddress: boolean;
}

/** Where the set-up walk-through stands. */
export interface OnboardingRecord {
  state: "open" | "paused" | "done";
  step: OnboardingStep;
  printer?: PickedPrinter;
  /** How far the person is in the guide that gets a printer ready. */
  part?: number;
}

export interface ExtensionState {
  supported: boolean;
  folder: string;
  /** The version in the folder; empty when none. */
  kept: string;
  /** The newest version known; empty until the feed was read. */
  latest: string;
  checking: boolean;
  error: string;
  /** The browsers that know how to reach quarn. */
  browsers: string[];
  /** When the extension last made contact, newest first. */
  seen: { browser: string; version: string; at: number }[];
  id: string;
}

export interface UpdateState {
  version: string;
  /** Only a copy that was installed does. */
  updatesItself: boolean;
  /** The system wants a password for it, so it waits until somebody asks for it here. */
  asksPassword: boolean;
  /** The version that waits to be installed; empty when none. */
  ready: string;
  checking: boolean;
  /** When the last check ended, in milliseconds since 1970; 0 when never. */
  checkedAt: number;
  error: string;
  /** What the error is of; a check goes on to the download. */
  failed: "check" | "installation";
}

export interface AnalyticsChoice {
  share: boolean;
}
