/*
 * Links a window to the script in its page over the DevTools protocol. The page calls a binding,
 * and a message from the present document goes to heard with a way to answer; the other way, tell
 * runs receive in the page. stand changes the state, rewrites the script that later documents
 * start with, then tells the present one. Nothing reaches the page before attach has given a
 * session.
 */
import type { CDPSession } from "playwright-core";
import type { PageFacts, PageMessage, PageState, WindowMessage } from "./page/messages";
import { pageScript } from "./page/script";
import { leaveParcel } from "./scheme";

/** Letters from which on a message is fetched rather than told. */
const PARCEL = 256 * 1024;

type Heard = (message: PageMessage, answer: (message: WindowMessage) => Promise<void>) => unknown;

/** A window's end of the link to its page. */
export class Wire {
  private cdp: CDPSession | undefined;
  /** Where the present document runs; 0 before there is one. */
  private context = 0;
  private script = "";
  private telling: Promise<void> = Promise.resolve();
  private state: PageState = { visible: true, focused: false, shortcuts: [] };

  constructor(
    private readonly facts: PageFacts,
    private readonly preload: string | undefined,
    private readonly heard: Heard,
  ) {}

  async attach(cdp: CDPSession): Promise<void> {
    const { name } = this.facts;
    this.cdp = cdp;
    cdp.on("Runtime.bindingCalled", ({ name: binding, payload, executionContextId: context }) => {
      if (binding !== `${name}Wire`) return;
      const message: PageMessage = JSON.parse(payload);
      // This document counts from now on; what an older one still sends is dropped.
      if (message.kind === "started") this.context = context;
      else if (context === this.context) {
        // The answer is bound to the asking document: if another has started by then, tell drops
        // it.
        this.heard(message, (answer) => this.tell(answer, context));
      }
    });
    await Promise.all([
      cdp.send("Runtime.enable"),
      cdp.send("Runtime.addBinding", { name: `${name}Wire` }),
      this.write(cdp),
    ]);
  }

  /** Has every later document start with the window's present state. */
  private async write(cdp: CDPSession): Promise<void> {
    const before = this.script;
    const source = pageScript(this.facts, this.state, this.preload);
    // Added before the old script is removed, so a document that starts between the two still gets
    // one.
    const added = await cdp.send("Page.addScriptToEvaluateOnNewDocument", { source });
    this.script = added.identifier;
    if (before) {
      await cdp.send("Page.removeScriptToEvaluateOnNewDocument", { identifier: before });
    }
  }

  /** Tells the page how its window stands now. */
  stand(change: Partial<PageState>): void {
    const state = { ...this.state, ...change };
    this.state = state;
    const { cdp } = this;
    if (!cdp) return;
    // Changes go one after another, since two writes at once would read the same script to remove
    // and leave one behind. The catch lets later changes go on after a failed one.
    this.telling = this.telling
      .then(async () => {
        await this.write(cdp);
        await this.tell({ kind: "state", state });
      })
      .catch(() => {});
  }

  /** Without a document, or when it has gone, nobody hears it. */
  async tell(message: WindowMessage, context = this.context): Promise<void> {
    if (!context || context !== this.context) return;
    let text = JSON.stringify(message);
    // Length is counted in UTF-16 units: 262144 is still told whole, while 262145 sends only an
    // id.
    if (text.length > PARCEL) {
      text = JSON.stringify({ kind: "parcel", id: leaveParcel(text) } satisfies WindowMessage);
    }
    await this.run("receive(JSON.parse(given))", text).catch(() => {});
  }

  /** The paths of files that the page holds. */
  pathsOf(id: number, count: number): Promise<string[]> {
    const path = async (index: number) => {
      // The call gives back a handle rather than a value, as DOM.getFileInfo needs. An index with
      // no file has no handle, and so gets an empty path in its place.
      const objectId = await this.run("files.get(given[0])[given[1]]", [id, index]);
      const info = objectId && (await this.cdp?.send("DOM.getFileInfo", { objectId }));
      return info ? info.path : "";
    };
    return Promise.all(Array.from({ length: count }, (_, index) => path(index)));
  }

  private async run(words: string, value: unknown): Promise<string | undefined> {
    const called = await this.cdp?.send("Runtime.callFunctionOn", {
      executionContextId: this.context,
      functionDeclaration: `(given) => globalThis.${this.facts.name}.${words}`,
      arguments: [{ value }],
    });
    return called?.result.objectId;
  }
}
