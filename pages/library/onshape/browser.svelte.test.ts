// @vitest-environment jsdom
import type { ServiceImpl } from "@connectrpc/connect";
import { flushSync } from "svelte";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { BranchKind, ElementType, OnshapeService } from "../../../protocol";
import { onshapeLogin } from "../../data/onshape-login.svelte";
import { Cancelled, SomeFailed } from "../../incoming/bringing.svelte";
import type { ChosenPart, PartsTarget } from "../../incoming/parts-target";
import { serve } from "../../server/fake-server";
import { OnshapeBrowser } from "./browser.svelte";
import { ElementParts } from "./element-parts.svelte";

/** Each test has a document of its own: what was read of one is kept. */
let tests = 0;
/**
 * Padded to 24 digits, so the first test's document is 23 zeros and a 1. The count goes up before
 * a test runs, so two tests do not share an id.
 */
const documentId = () => `${tests}`.padStart(24, "0");
const link = () => `https://x/documents/${documentId()}`;
const V1 = "1".repeat(24);
const STUDIO = "a".repeat(24);
const OTHER = "b".repeat(24);
const MAIN = { id: "main", name: "Main", kind: BranchKind.WORKSPACE };

let asked: string[] = [];
let status = { connected: true, signedIn: true };
/**
 * What the slower answer, the one with copies, waits for. A test puts an open promise here to look
 * at the parts before they are told apart.
 */
let copies = Promise.resolve();
/** Takes what is added, or refuses it. */
let take = async (_: ChosenPart[]) => {};

const onshape: Partial<ServiceImpl<typeof OnshapeService>> = {
  onshapeStatus: () => {
    asked.push("status");
    return status;
  },
  // Just the status and the searches are noted in the list of what was asked; folders, documents
  // and parts are answered without a note.
  listDocuments: ({ query }) => {
    asked.push(`find ${query}`);
    return { documents: [{ id: documentId(), name: `Found ${query}` }] };
  },
  listFolder: ({ folderId }) => ({ folders: [{ id: `in ${folderId}`, name: "A folder" }] }),
  getDocument: () => ({
    document: { name: "Rocket", defaultWorkspaceId: "main" },
    branches: [{ id: V1, name: "V1", kind: BranchKind.VERSION }, MAIN],
  }),
  listElements: () => ({
    elements: [
      { id: STUDIO, name: "Fins", type: ElementType.PART_STUDIO },
      { id: OTHER, name: "Rocket", type: ElementType.ASSEMBLY },
      { id: "drawing", name: "Drawing" },
    ],
  }),
  // Two Fins and two Noses are named alike. Asked with copies, "g" turns out to copy "f", while
  // the second Nose copies nothing, so the Fins stay together and the Noses fall apart. The Bolt
  // comes from another document and brings its own version.
  listParts: async (request) => {
    if (request.copies) await copies;
    const fin = { documentId: documentId(), elementId: STUDIO, name: "Fin" };
    return {
      parts: [
        { ...fin, partId: "f" },
        { ...fin, partId: "g", sameAs: request.copies ? "f" : "" },
        { ...fin, partId: "nose", name: "Nose" },
        { ...fin, partId: "nose of another shape", name: "Nose" },
        {
          ...fin,
          documentId: "d2",
          partId: "bolt",
          name: "Bolt",
          versionId: "v",
          microversion: "m",
        },
      ],
    };
  },
};

let browser: OnshapeBrowser;
let parts: ElementParts;
let leave = () => {};

/**
 * The function that takes the parts is looked up at each call, so a test can exchange it after the
 * browser has been opened.
 */
const target = (counts: boolean) =>
  ({
    counts,
    addOnshape: (refs) => take(refs),
  }) as Partial<PartsTarget> as PartsTarget;

/**
 * The first flush runs the effects that start timers and reads, the waiting lets these end, and
 * the second flush hands on what they brought.
 */
async function settle(ms = 0) {
  flushSync();
  await vi.advanceTimersByTimeAsync(ms);
  flushSync();
}

/**
 * The former browser is left first, so no two run at once. The new one needs an effect root, as
 * its constructors make effects outside a component. The 300 ms outlast the pause of 250 ms before
 * a search.
 */
async function open(counts = true) {
  leave();
  leave = $effect.root(() => {
    browser = new OnshapeBrowser();
    parts = new ElementParts(browser, () => target(counts));
  });
  browser.reach.see(true);
  await settle(300);
}

async function type(text: string, ms: number) {
  browser.query = text;
  await settle(ms);
}

// Storage is emptied because a browser starts from the place kept there; without that a test would
// begin where the one before it ended.
beforeEach(() => {
  tests++;
  vi.useFakeTimers();
  localStorage.clear();
  asked = [];
  status = { connected: true, signedIn: true };
  onshapeLogin.current = { state: "signed-in", name: "Ida", ended: false, kept: true };
  serve((router) => router.service(OnshapeService, onshape));
});
// Leaving ends the effects and their timers. The empty function then keeps the next opening from
// leaving the same root twice.
afterEach(() => {
  leave();
  leave = () => {};
  vi.useRealTimers();
});

test("what is typed is searched for after a pause, and a pasted link is gone to", async () => {
  await open();
  // 200 ms is less than the pause, so typing on drops the search for "ro" and one search is all
  // that is asked.
  await type("ro", 200);
  await type("rocket", 300);
  expect(asked).toEqual(["status", "find rocket"]);
  expect(browser.documents.data?.[0]?.name).toBe("Found rocket");
  // The link is found between other words. Going to it empties the field, and with it the search.
  await type(`see ${link()}/v/${V1}/e/${STUDIO} there`, 300);
  expect([browser.query, browser.searching, browser.branch?.name, browser.element?.name]).toEqual([
    "",
    false,
    "V1",
    "Fins",
  ]);

  // It comes back where it was.
  await open();
  expect(browser.element?.name).toBe("Fins");
  // The first step leaves the element, the second the document. No flush is needed between them,
  // since a derived value is worked out again when it is read.
  browser.back();
  browser.back();
  await settle();
  expect([browser.place.doc, browser.inFolder]).toEqual([undefined, true]);
  // The document is there but has no branch with this id, which is what makes the place lost.
  await type(`${link()}/m/${"c".repeat(24)}`, 300);
  expect([browser.lost, browser.place.kind]).toEqual([true, "m"]);
});

test("no folder is shown under another one's title", async () => {
  await open();
  const names = () => browser.folder.data?.folders.map(({ id }) => id);
  // The top folder's id is empty, so the fake server's answer for it is "in " with nothing after.
  expect(names()).toEqual(["in "]);
  browser.openFolder("x");
  // The new folder is asked for but not answered yet; the old folder's list must be gone already.
  flushSync();
  expect(names()).toBeUndefined();
  await settle();
  expect(names()).toEqual(["in x"]);
});

test("while Onshape is out of reach it is tried again, and said so after a while", async () => {
  status = { connected: false, signedIn: false };
  await open();
  const { reach } = browser;
  expect(reach.standing).toBe("connecting");
  // With the 300 ms of opening this is 29.3 seconds. Ten questions by then fit one every 3
  // seconds, counted from 0.
  await settle(29_000);
  expect([reach.standing, asked.length]).toEqual(["connecting", 10]);
  await settle(1500);
  expect(reach.standing).toBe("stuck");
  // Out of sight nothing more is asked: ten seconds later it is still the eleven from before. Seen
  // again, it starts over as connecting, not as stuck.
  reach.see(false);
  await settle(10_000);
  expect(asked).toHaveLength(11);
  reach.see(true);
  await settle();
  expect(reach.standing).toBe("connecting");
  status = { connected: true, signedIn: false };
  await settle(3000);
  expect(reach.standing).toBe("unsigned");
  // The server still says unsigned, so the login alone turns this into a request to sign in,
  // without another question.
  onshapeLogin.current = { state: "signed-out", name: "", ended: false, kept: false };
  expect(reach.standing).toBe("sign-in");
});

/** Opens the part studio, and gives its cards by name. */
async function openStudio(counts = true) {
  await open(counts);
  await type(`${link()}/e/${STUDIO}`, 300);
  // Looks among the present cards at each call, since cards are made anew when copies are told
  // apart.
  return (name: string) => {
    const card = parts.cards.find((one) => one.name === name);
    if (!card) throw new Error(`There is no ${name}.`);
    return card;
  };
}
/**
 * In the order of the cards, not in that of the ticking.
 */
const ticked = () => parts.cards.filter((card) => parts.picks.has(card)).map(({ name }) => name);

test("all that was ticked stays so when copies are told apart, and cannot be added before", async () => {
  let tell = () => {};
  copies = new Promise((done) => {
    tell = done;
  });
  await openStudio();
  // Counted by name there are three cards: 2 Fins, 2 Noses and 1 Bolt, 5 in all. Told apart, the
  // Noses are two cards of 1 each, and both must still be ticked for the sum to stay 5.
  parts.picks.tick(parts.toPrint, true);
  expect([parts.checking, parts.total, ticked()]).toEqual([true, 5, ["Fin", "Nose", "Bolt"]]);
  tell();
  await settle();
  expect([parts.checking, parts.total, ticked()]).toEqual([
    false,
    5,
    ["Fin", "Nose", "Nose", "Bolt"],
  ]);
  parts.picks.tick(
    parts.cards.filter(({ name }) => name === "Nose"),
    false,
  );

  let sent: ChosenPart[] = [];
  take = async (refs) => {
    sent = refs;
  };
  await parts.add();
  // Two Fins and one Bolt are left. The Fin is taken from the open workspace, the Bolt from the
  // version it came with.
  expect(sent.map(({ copies }) => copies)).toEqual([2, 1]);
  expect(sent[0]?.ref).toMatchObject({
    documentName: "Rocket",
    workspaceId: "main",
    versionId: "",
  });
  expect(sent[1]?.ref).toMatchObject({ workspaceId: "", versionId: "v", microversion: "m" });
});

test("as many stay to be added as were typed when parts named alike turn out to be no copies", async () => {
  let tell = () => {};
  copies = new Promise((done) => {
    tell = done;
  });
  const card = await openStudio();
  // The 5 is typed for both Noses together. Once they are two cards it stays with one of them;
  // were it given to both, 10 would be added.
  parts.picks.setCount(card("Nose"), "5");
  expect(parts.total).toBe(5);
  tell();
  await settle();
  expect([parts.total, ticked()]).toEqual([5, ["Nose"]]);
});

test("a count is a whole number up to 999; an emptied field brings back the part's own", async () => {
  const card = await openStudio();
  const fin = card("Fin");
  // 1500 is cut to 999 and 2.9 to 2, and 0 unticks the part. An empty field or a word gives 2
  // again, for the Fin and its copy.
  const counts = ["1500", "2.9", "0", "", "x"].map((text) => {
    parts.picks.setCount(fin, text);
    return [parts.picks.count(fin), parts.chosen.length];
  });
  expect(counts).toEqual([
    [999, 1],
    [2, 1],
    [0, 0],
    [2, 1],
    [2, 1],
  ]);
  // For a target that does not count, the Fin is 1, though the studio has two.
  const shelved = (await openStudio(false))("Fin");
  parts.picks.tick([shelved], true);
  expect(parts.total).toBe(1);
});

test("only what was added is no longer ticked", async () => {
  const card = await openStudio();
  const [fin, nose, bolt] = [card("Fin"), card("Nose"), card("Bolt")];
  // Runs one adding that ends in the given way, and tells what is ticked after it, what was
  // refused and the count of the Nose.
  const addWith = async (ending: () => void) => {
    parts.picks.tick([fin, nose], true);
    parts.picks.setCount(nose, "7");
    take = async () => ending();
    await parts.add();
    return [ticked(), parts.adding.refusal, parts.picks.count(nose)];
  };
  const fails = (failure: Error) => () => {
    throw failure;
  };
  // Cancelling keeps the ticks and says nothing, and a plain failure keeps them with its message.
  // In the third case 1 is the place of the Nose among the parts sent, so just the Fin is
  // unticked. After success the Bolt, ticked meanwhile, stays, and the Nose's 7 is back to its own
  // 1.
  expect(await addWith(fails(new Cancelled()))).toEqual([["Fin", "Nose"], "", 7]);
  expect(await addWith(fails(new Error("No room")))).toEqual([["Fin", "Nose"], "No room", 7]);
  expect(await addWith(fails(new SomeFailed("Nose: no", [1])))).toEqual([["Nose"], "Nose: no", 7]);
  expect(await addWith(() => parts.picks.tick([bolt], true))).toEqual([["Bolt"], "", 1]);

  // What was ticked in another element meanwhile has nothing to do with it.
  await addWith(() => {
    // The fake server lists the same parts for both elements, so the Fin ticked here has the key
    // of the one being added. It must stay ticked, because the adding belongs to the picks of the
    // element before.
    browser.openElement(OTHER);
    flushSync();
    parts.picks.tick([fin], true);
  });
  await settle();
  expect(ticked()).toContain("Fin");
});
