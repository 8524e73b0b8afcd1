import type { MessageName, RequestName } from "./channels";
import type { EventName, EventProperties } from "./events";
import type { Navigation } from "./navigation";
import type {
  AnalyticsChoice,
  Bytes,
  CacheUse,
  ComputerFacts,
  Copies,
  ExtensionState,
  FolderListing,
  FoundQuarn,
  MenuItem,
  OnboardingRecord,
  OnshapeLogin,
  OnshapeQueueSnapshot,
  Place,
  SavedBlob,
  ScadResult,
  UnsavedWork,
  UpdateState,
  UploadResult,
} from "./records";

type Subscription<Args extends unknown[] = []> = (listener: (...args: Args) => void) => () => void;

/** Everything a page may ask of the shell. All that crosses it is plain data. */
export interface Bridge {
  info(): Promise<ComputerFacts>;

  // The quarn this computer uses
  findQuarns(): Promise<FoundQuarn[]>;
  /** Tells whether the quarn in use is there now: then this computer goes on with it. */
  followQuarn(address: string): Promise<boolean>;
  /** Answers why it could not join, in a sentence, or an empty text. */
  joinQuarn(address: string, code: string): Promise<string>;
  useThisComputer(): Promise<void>;
  /** Why the quarn of this computer does not run; empty while nothing is known to be wrong. */
  hostTrouble(): Promise<string>;
  accountServer(): Promise<string>;
  signInToAccount(server: string): Promise<void>;
  signOutOfAccount(): Promise<void>;

  // Windows
  openWindow(to?: Navigation): void;
  closeWindow(): void;
  hidePanel(): void;
  fitPanel(height: number): void;
  /**
   * Routes and commands. On Windows and Linux the side buttons of a mouse come this way too, as
   * ":back" and ":forward"; only on macOS the page has to listen for them itself.
   */
  onNavigate: Subscription<[to: Navigation]>;
  onShown: Subscription;
  quit(): void;
  /** Tells what work the page holds that the server does not have yet: quitting waits for it, and asks. */
  unsaved(work: UnsavedWork): void;
  /** `id` names what the notification tells of. */
  notify(title: string, body: string, id: string): void;
  /** Takes back the system's notifications of anything but these, as nobody has to see to it any more. */
  keepNotices(ids: string[]): void;
  /** Answers the chosen item's id, or an empty text. */
  popUpMenu(items: MenuItem[]): Promise<string>;
  copyText(text: string): void;
  /** Opens an https address in the default browser. */
  openExternal(address: string): void;

  // Files of this computer
  pickFolder(): Promise<string | undefined>;
  pickFiles(kind?: "project"): Promise<string[]>;
  places(): Promise<Place[]>;
  listFolder(path: string): Promise<FolderListing>;
  partBytes(path: string): Promise<Bytes>;
  sendPart(path: string): Promise<UploadResult>;
  sendFile(path: string): Promise<UploadResult>;
  renderScad(path: string): Promise<ScadResult>;
  /** Files opened from outside; each is answered once. */
  takeOpened(): Promise<string[]>;
  onOpened: Subscription;
  pathForFile(file: File): string;
  /** Shows a file in the file manager, when `device` is this computer. */
  reveal(device: string, path: string): void;
  /** Answers where it was saved, or an empty text when the person cancelled. */
  saveFile(name: string, content: string): Promise<string>;
  saveBlob(sha256: string, name: string): Promise<SavedBlob>;
  blobCache(): Promise<CacheUse>;
  /** How much of a file that a page reads has come from the server, from 0 to 1; 0 while nobody knows. */
  blobFetched(sha256: string): Promise<number>;
  copies(): Promise<Copies>;
  /** Without bytes: the kept copy is still current. */
  keepCopy(owner: string, key: string, bytes?: Uint8Array): void;
  engine(): Promise<Bytes>;
  timing(what: string, ms: number): void;

  // Onshape
  onshapeLogin(): Promise<OnshapeLogin>;
  onOnshapeLogin: Subscription<[login: OnshapeLogin]>;
  onshapeQueue(): Promise<OnshapeQueueSnapshot>;
  onOnshapeQueue: Subscription<[queue: OnshapeQueueSnapshot]>;
  signInToOnshape(): void;
  keepOnshapeSignIn(): void;
  signOutOfOnshape(): Promise<void>;

  // Bambu Connect and the set-up walk-through
  hasBambuConnect(): Promise<boolean>;
  /** Answers why the job was not handed over, or an empty text. */
  handOff(jobId: string): Promise<string>;
  onboarding(): Promise<OnboardingRecord | undefined>;
  setOnboarding(record: OnboardingRecord): void;
  onOnboarding: Subscription<[record: OnboardingRecord]>;

  // The browser extension
  extension(): Promise<ExtensionState>;
  checkExtension(): Promise<ExtensionState>;
  showExtensionFolder(): void;

  // Updates and analytics
  updates(): Promise<UpdateState>;
  onUpdates: Subscription<[state: UpdateState]>;
  checkForUpdates(): void;
  installUpdate(): void;
  updateQuarn(): Promise<void>;
  analytics(): Promise<AnalyticsChoice>;
  setAnalytics(share: boolean): void;
  onAnalytics: Subscription<[choice: AnalyticsChoice]>;
  track(event: EventName, properties?: EventProperties): void;
}

/** What each push message carries. */
export interface Pushes {
  navigate: [to: Navigation];
  shown: [];
  opened: [];
  onshapeLoginChanged: [login: OnshapeLogin];
  onshapeQueueChanged: [queue: OnshapeQueueSnapshot];
  onboardingChanged: [record: OnboardingRecord];
  updatesChanged: [state: UpdateState];
  analyticsChanged: [choice: AnalyticsChoice];
}

/** The members that travel on a channel, as a page calls them. */
export type Requests = Pick<Bridge, RequestName>;
export type Messages = Pick<Bridge, MessageName>;

declare global {
  interface Window {
    /** Put into every page by the shell. */
    quarn: Bridge;
  }
}
