/** What a page is told of its window. */
export interface PageState {
  visible: boolean;
  focused: boolean;
  /** The menu's shortcuts, each worded as the page words a pressed key. */
  shortcuts: string[];
}

/** From the page to its window. */
export type PageMessage =
  | { kind: "started" }
  | { kind: "invoke"; id: number; channel: string; args: string }
  | { kind: "send"; channel: string; args: string }
  | { kind: "open"; url: string }
  | { kind: "shortcut"; keys: string }
  | { kind: "command"; command: string }
  /** A right click on a text field that the page let pass. */
  | { kind: "edit"; hasSelection: boolean }
  | { kind: "title"; title: string }
  | { kind: "focus"; has: boolean }
  | { kind: "files"; id: number; count: number };

/** From the window to its page. */
export type WindowMessage =
  | { kind: "answer"; id: number; value?: string; error?: string }
  | { kind: "message"; channel: string; args: string }
  | { kind: "state"; state: PageState }
  | { kind: "paths"; id: number; paths: string[] }
  /** A large message, to be fetched. */
  | { kind: "parcel"; id: string };

export interface PageFacts {
  /** The global name, unknown to the page, by which window and page reach each other. */
  name: string;
  mac: boolean;
  onScreen: boolean;
  /** The address that answers the schemes that a page may fetch, with `*` for a host of its own. */
  loopback: string;
  schemes: string[];
}

/** What the window reaches in the page by that name. */
export interface PageEnd {
  receive(message: WindowMessage): void;
  state: PageState;
  /** Files whose paths the page waits for. */
  files: Map<number, File[]>;
  /** Where a menu pops up. */
  pointer: { x: number; y: number };
}

export interface Link {
  readonly end: PageEnd;
  tell(message: PageMessage): void;
  /** Has the window's messages of one kind taken. */
  take<K extends WindowMessage["kind"]>(
    kind: K,
    run: (message: Extract<WindowMessage, { kind: K }>) => void,
  ): void;
}
