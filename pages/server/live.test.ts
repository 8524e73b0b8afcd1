// @vitest-environment jsdom
import type { MessageInitShape } from "@bufbuild/protobuf";
import { Code, ConnectError, type ConnectRouter } from "@connectrpc/connect";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  BedService,
  FolderService,
  HistoryService,
  type ListBedsRequest,
  type PrinterSchema,
  PrinterService,
  QueueService,
  SliceService,
  Topic,
  type WatchEventSchema,
  WatchService,
} from "../../protocol";
import { serve } from "./fake-server";
import { Live } from "./live.svelte";
import { Slot } from "./slot.svelte";

/**
 * Only a type, so `new Event("online")` further down still makes the browser's own event.
 */
type Event = MessageInitShape<typeof WatchEventSchema>;
type PrinterInit = MessageInitShape<typeof PrinterSchema>;

/**
 * The name is the id unless `more` gives another, so tests can compare names where they mean
 * printers.
 */
const printer = (id: string, more: PrinterInit = {}): Event => ({
  event: { case: "printer", value: { id, name: id, ...more } },
});
const change = (topic: Topic, id = ""): Event => ({
  event: { case: "change", value: { topic, id } },
});

/** A server whose stream says what the test tells it to, and whose lists are the test's. */
class Server {
  /**
   * The second of the fake clock at which each stream was asked for, refused tries included.
   */
  opened: number[] = [];
  refuses = false;
  printers: PrinterInit[] = [];
  beds: { id: string; title?: string; createdAt?: bigint }[] = [];
  jobs: { id: string }[] = [];
  /**
   * The ids of each call; an empty list stands for a read of all beds.
   */
  bedCalls: string[][] = [];
  folderCalls = 0;
  queueCalls: number[] = [];
  bedsFail = false;
  /** Refuses to list beds where one of them is gone. */
  missesGone = false;
  /** Awaited before the beds are told. */
  beforeBeds = async () => {};
  foldersFail = false;
  folderName = "old";
  /**
   * Tests replace this to hold an answer back or to make the list fail.
   */
  printersAnswer = async () => this.printers;
  /**
   * Said but not yet told. What is said while no stream is open stays here and goes to the next
   * one that opens.
   */
  #events: Event[] = [];
  #wake = () => {};
  /**
   * What ends the stream: the word "end" closes it normally, anything else is thrown to the page.
   */
  #over: unknown;

  /**
   * Advancing by 0 ms lets pending promises run, so the page has taken the events in before the
   * test goes on, while timers set for later stay where they are.
   */
  say(...events: Event[]) {
    this.#events.push(...events);
    this.#wake();
    return vi.advanceTimersByTimeAsync(0);
  }

  /** Ends the stream, with an error or without. */
  hangUp(error: unknown = "end") {
    this.#over = error;
    this.#wake();
    return vi.advanceTimersByTimeAsync(0);
  }

  async *watch(): AsyncGenerator<Event> {
    this.opened.push(Date.now() / 1000);
    if (this.refuses) throw new ConnectError("nobody there", Code.Unavailable);
    for (;;) {
      // Taking all of them out tells each event once. They go before the check for an end, so what
      // was said before a hang-up still arrives.
      yield* this.#events.splice(0);
      if (this.#over) {
        const error = this.#over;
        // Forgotten before the stream ends, or the next stream would end at once too.
        this.#over = undefined;
        if (error === "end") return;
        throw error;
      }
      await new Promise<void>((resolve) => {
        this.#wake = resolve;
      });
    }
  }

  async listBeds({ ids }: ListBedsRequest) {
    this.bedCalls.push(ids);
    await this.beforeBeds();
    if (this.bedsFail) throw new ConnectError("busy", Code.Internal);
    // With no ids `every` holds, so a read of all beds is not refused; the page relies on that to
    // recover.
    if (this.missesGone && !ids.every((id) => this.beds.some((bed) => bed.id === id)))
      throw new ConnectError("The bed was not found", Code.NotFound);
    return { beds: ids.length ? this.beds.filter(({ id }) => ids.includes(id)) : this.beds };
  }

  routes = (router: ConnectRouter) => {
    router.service(WatchService, { watch: () => this.watch() });
    router.service(PrinterService, {
      listPrinters: async () => ({ printers: await this.printersAnswer() }),
    });
    router.service(BedService, { listBeds: (request) => this.listBeds(request) });
    router.service(FolderService, {
      listFolders: () => {
        this.folderCalls++;
        if (this.foldersFail) throw new ConnectError("busy", Code.Internal);
        return { folders: [{ id: "folder", name: this.folderName }] };
      },
    });
    router.service(QueueService, {
      listQueue: () => {
        this.queueCalls.push(Date.now());
        return { jobs: this.jobs };
      },
    });
    router.service(HistoryService, { listJobs: () => ({}) });
    router.service(SliceService, { listPresets: () => ({ catalog: {} }) });
  };
}

let server: Server;
let live: Live;

beforeEach(() => {
  // Starting at 0 makes the times in `opened` and `queueCalls` count from the start of the test.
  vi.useFakeTimers({ now: 0 });
  server = new Server();
  serve(server.routes);
  live = new Live();
});
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
afterEach(async () => {
  // One that still waits for its server would hear the next test's.
  server.refuses = false;
  // The longest wait between two tries is 15 s, so a page still waiting opens its stream here, on
  // its own server.
  await pass(15_000);
  vi.useRealTimers();
});

const names = () => live.printers.map(({ name }) => name);

/**
 * The closing change ends the opening list of printers. Its topic moves no counter and starts no
 * read, so only the reads of a new connection follow.
 */
async function start(...events: Event[]) {
  live.start();
  await server.say(...events, change(Topic.UNSPECIFIED));
}

test("a stream's printers are the whole list once the first change has come", async () => {
  live.start();
  await server.say(printer("c"), printer("a"), printer("b"));
  expect([names(), live.printersKnown, live.connected]).toEqual([[], false, true]);
  await server.say(change(Topic.UNSPECIFIED));
  expect([names(), live.printersKnown]).toEqual([["a", "b", "c"], true]);
  await server.say(printer("b", { online: true }), printer("0"));
  // Printers told of after the beginning are gathered for 16 ms and then shown together. A new one
  // goes to the end, unsorted, which is why "0" stands last.
  await pass(16);
  expect(names()).toEqual(["a", "b", "c", "0"]);
  expect(live.printer("b")?.online).toBe(true);
  await server.hangUp();
  await pass(1000);
  // A new stream's opening list replaces the old one, so a and c, which it does not name, are
  // gone.
  await server.say(printer("b"), change(Topic.QUEUE));
  expect(names()).toEqual(["b"]);
});

test("a lost stream is opened again after ever longer waits", async () => {
  server.refuses = true;
  live.start();
  await pass(50_000);
  // The waits are 1, 2, 4 and 8 s and then stay at 15 s, as doubling again would give 16.
  expect(server.opened).toEqual([0, 1, 3, 7, 15, 30, 45]);
  expect(live).toMatchObject({ connected: false, unreachable: true, problem: "nobody there" });
  server.refuses = false;
  await pass(10_000);
  await server.say(change(Topic.UNSPECIFIED));
  expect(live).toMatchObject({ connected: true, unreachable: false, problem: "" });
  await server.hangUp();
  expect(live.problem).toBe("The connection to the server closed");
  server.refuses = true;
  // The 8 s run from the first loss at 60 s. The failed tries at 61, 63 and 67 s do not start them
  // again, and those short gaps show that hearing the stream had set the wait back to 1 s.
  await pass(7999);
  expect(live.fresh.problem).toBe("");
  await pass(1);
  expect(live.fresh).toMatchObject({ problem: "Can't reach quarn", detail: "nobody there" });
  expect(server.opened.slice(7)).toEqual([60, 61, 63, 67]);
});

test("a sign that the server may be back cuts the wait short", async () => {
  server.refuses = true;
  live.start();
  // The fifth try was at 15 s and the next would be at 30 s. Signs from 15.2 to 17.9 s bring tries
  // at 16, 17 and 18 s instead.
  await pass(15_200);
  // However often one comes, there is a second between two tries.
  for (let i = 0; i < 28; i++) {
    dispatchEvent(new Event("online"));
    await pass(100);
  }
  await pass(7000);
  // An answered call is a sign as well. The last try was 7 s ago, so the one second is long over
  // and the next try starts at once, at 25 s.
  await live.refreshQueue();
  await pass(0);
  expect(server.opened).toEqual([0, 1, 3, 7, 15, 16, 17, 18, 25]);
});

test("a stream that falls silent is opened anew", async () => {
  await start();
  await pass(50_000);
  expect(server.opened).toEqual([0]);
  // The silence is checked every 10 s and must exceed 50 s, so the check at 50 s lets it pass and
  // the one at 60 s ends the stream. The first wait of 1 s makes it 61.
  await pass(11_000);
  expect(server.opened).toEqual([0, 61]);
});

test("a burst of changes leads to one read a moment after the last", async () => {
  await start();
  // Drops the read that every new connection brings, so that only those caused by changes are
  // counted.
  server.queueCalls = [];
  await server.say(change(Topic.QUEUE));
  await pass(150);
  await server.say(change(Topic.QUEUE));
  await pass(1000);
  // The second change at 150 ms starts the pause of 200 ms again.
  expect(server.queueCalls).toEqual([350]);
});

test("changed beds are read by themselves while they are few", async () => {
  server.beds = Array.from({ length: 14 }, (_, i) => ({ id: `b${i}`, createdAt: BigInt(99 - i) }));
  await start();
  const [first] = live.beds;
  server.bedCalls = [];
  server.folderCalls = 0;
  const hear = async (count: number) => {
    await server.say(...server.beds.slice(0, count).map(({ id }) => change(Topic.BEDS, id)));
    await pass(200);
  };
  // Twelve is the most that are read by their ids; with the thirteenth, all beds and the folders
  // are read.
  await hear(12);
  expect([server.bedCalls.map((ids) => ids.length), server.folderCalls]).toEqual([[12], 0]);
  // Compares identity, not content: a bed that was read again without having changed must remain
  // the same object.
  expect(live.beds[0]).toBe(first);
  await hear(13);
  expect([server.bedCalls.map((ids) => ids.length), server.folderCalls]).toEqual([[12, 0], 1]);
  // The id belongs to a known folder and not to a bed, which is enough to have the folders read.
  await server.say(change(Topic.BEDS, "folder"));
  await pass(200);
  expect(server.folderCalls).toBe(2);
});

test.each([
  ["renamed is read though this page reads a bed", "folder", 100, () => live.refreshBeds(["a"])],
  ["made is read though a bed changes", "new", 250, () => server.say(change(Topic.BEDS, "b"))],
])("a folder that others have %s meanwhile", async (_, id, ms, meanwhile) => {
  server.beds = [{ id: "a" }, { id: "b" }];
  await start();
  // The slow answer makes room for the second event. In the first case it comes at 100 ms, before
  // the awaited reads start at 200; in the second at 250, while the read of the unknown id is
  // under way until 500.
  server.beforeBeds = () => new Promise((resolve) => setTimeout(resolve, 300));
  server.folderName = "new";
  await server.say(change(Topic.BEDS, id));
  await pass(ms);
  meanwhile();
  await pass(2000);
  expect(live.folders[0]?.name).toBe("new");
});

test("heard beds are put in their places, and those that are gone go", async () => {
  server.beds = [
    { id: "c", createdAt: 3n },
    { id: "a", createdAt: 1n },
  ];
  await start();
  server.beds = [{ id: "a", createdAt: 1n, title: "new" }];
  server.beds.unshift({ id: "b", createdAt: 2n });
  await server.say(...["a", "b", "c"].map((id) => change(Topic.BEDS, id)));
  await pass(200);
  // c was asked for and not returned, so it is dropped. b goes before the first bed older than
  // itself, and its missing title reads as an empty string.
  expect(live.beds.map(({ id, title }) => id + title)).toEqual(["b", "anew"]);
  expect(live.bedTicks.get("a")).toBe(1);
  server.bedCalls = [];
  await server.say(change(Topic.BEDS, "who"));
  // Two pauses of 200 ms: one before the unknown id is read, and one before the read of everything
  // that follows when neither side knows it.
  await pass(400);
  expect(server.bedCalls).toEqual([["who"], []]);
});

test("a bed that is gone goes also where the server refuses to list it", async () => {
  server.beds = [{ id: "a" }, { id: "b" }];
  await start();
  server.beds = [{ id: "a", title: "new" }];
  server.missesGone = true;
  await server.say(change(Topic.BEDS, "a"), change(Topic.BEDS, "b"));
  // The refusal is answered by a read of all beds within the same request, so no second pause is
  // needed and no problem is left showing.
  await pass(200);
  expect([live.beds.map(({ title }) => title), live.bedsFresh.problem]).toEqual([["new"], ""]);
});

test("a bed whose read failed is read with the next one", async () => {
  server.beds = [{ id: "a" }, { id: "b" }];
  await start();
  server.bedCalls = [];
  server.bedsFail = true;
  await server.say(change(Topic.BEDS, "a"));
  await pass(200);
  expect(live.bedsFresh.problem).toBe("Couldn't refresh");
  server.bedsFail = false;
  server.beds[0] = { id: "a", title: "changed" };
  await server.say(change(Topic.BEDS, "b"));
  await pass(200);
  // The failed read put a back among the heard beds, so the change of b asks for both.
  expect(server.bedCalls).toEqual([["a"], ["a", "b"]]);
  expect([live.bed("a")?.title, live.bedsFresh.problem]).toEqual(["changed", ""]);
});

test("all beds are read until that has succeeded, whatever is heard meanwhile", async () => {
  server.beds = [{ id: "a" }, { id: "b" }];
  await start();
  server.bedsFail = true;
  // A failed read does not reject, so this returns normally; the need to read everything outlives
  // it and turns the later change of a into a full read.
  await live.refreshBeds();
  server.bedCalls = [];
  server.bedsFail = false;
  server.beds = [{ id: "a" }];
  await server.say(change(Topic.BEDS, "a"));
  await pass(200);
  expect(server.bedCalls).toEqual([[]]);
  expect(live.beds).toHaveLength(1);
});

test("a bed's change shows at once and has it read again; a refused one is taken back", async () => {
  server.beds = [{ id: "a", title: "old" }, { id: "b" }];
  await start();
  const title = () => live.bed("a")?.title;
  // Hides the outer `change`, which makes stream events, for the rest of this test.
  const change = (title: string, send: () => Promise<unknown>) =>
    live.changeBeds(["a"], (bed) => ({ ...bed, title }), send);
  const refused = change("bad", () => Promise.reject(new Error("no such title")));
  // Checked before anything is awaited: the change must show in the same step in which it is made.
  expect(title()).toBe("bad");
  await expect(refused).rejects.toThrow("no such title");
  expect(title()).toBe("old");
  await pass(0);
  server.bedCalls = [];
  const taken = change("new", async () => {});
  // Set after the change was made and before it is awaited, so this title can only come from the
  // read that follows the sending.
  server.beds[0] = { id: "a", title: "new, by the server" };
  expect(title()).toBe("new");
  await taken;
  expect(title()).toBe("new, by the server");
  expect(server.bedCalls).toEqual([["a"]]);
});

/**
 * Sends nothing to the server, so a clear plate comes only from the change laid over the list and
 * disappears once a later list is taken.
 */
const clear = () =>
  live.changePrinter(
    "a",
    (shown) => ({ ...shown, plateClear: true }),
    async () => {},
  );
const plateClear = () => live.printer("a")?.plateClear;

test("a printer's change outlasts lists that were asked for before it was taken", async () => {
  await start(printer("a"));
  const answers: ((printers: PrinterInit[]) => void)[] = [];
  server.printersAnswer = () => new Promise((resolve) => answers.push(resolve));
  void live.refreshPrinters();
  const change = clear();
  expect(plateClear()).toBe(true);
  await pass(0);
  // This list was asked for before the change was made, so it says nothing about the change and
  // must not end it.
  answers[0]?.([{ id: "a", name: "a" }]);
  await pass(0);
  expect(plateClear()).toBe(true);
  // The stream's word is newer than the list that is still out.
  await server.say(printer("a", { name: "renamed" }), printer("b"));
  // This list was asked for after the change was sent, so it ends it. The rename and b, reported
  // while it was out, are still kept over what it says.
  answers[1]?.([{ id: "a", name: "a" }]);
  await change;
  expect([plateClear(), names()]).toEqual([false, ["b", "renamed"]]);
});

test("printers stand by their names, and one that reports another keeps its place until they are listed", async () => {
  await start(printer("a"), printer("P1S 10"), printer("P1S 2"));
  await server.say(printer("a", { name: "P1S 3" }));
  await pass(20);
  // Numbers in names count as numbers, so 2 stands before 10. The renamed printer stays first,
  // where its old name had put it.
  expect(names()).toEqual(["P1S 3", "P1S 2", "P1S 10"]);
  server.printers = ["P1S 10", "P1S 3", "P1S 2"].map((name) => ({ id: name, name }));
  await server.say(change(Topic.PRINTERS));
  await pass(200);
  expect(names()).toEqual(["P1S 2", "P1S 3", "P1S 10"]);
});

test("a refused change of a printer is taken back", async () => {
  await start(printer("a"));
  const refused = live.changePrinter(
    "a",
    (shown) => ({ ...shown, name: "b" }),
    async () => {
      throw new Error("taken");
    },
  );
  expect(names()).toEqual(["b"]);
  await expect(refused).rejects.toThrow("taken");
  expect(names()).toEqual(["a"]);
});

test("a taken change does not cover its printer for ever when the list after it fails", async () => {
  await start(printer("a"));
  const failing = async () => {
    throw new ConnectError("busy", Code.Internal);
  };
  server.printersAnswer = failing;
  // Resolves although the list after it fails: only a refusal of the change itself is passed on.
  await clear();
  expect(plateClear()).toBe(true);
  server.printersAnswer = async () => [{ id: "a" }];
  // A failed list is asked for again after 5 s.
  await pass(5000);
  expect(plateClear()).toBe(false);

  server.printersAnswer = failing;
  await clear();
  await server.hangUp();
  // The stream is back after 1 s, before that retry, so here it is its opening list that ends the
  // change.
  await pass(1000);
  await server.say(printer("a"), change(Topic.UNSPECIFIED));
  expect(plateClear()).toBe(false);
});

test("a list whose read failed is read until one succeeds, and says so meanwhile", async () => {
  const failing = async () => {
    throw new ConnectError("busy", Code.Internal);
  };
  await start(printer("a"), printer("b"));
  server.printersAnswer = failing;
  server.foldersFail = true;
  server.folderName = "new";
  await server.say(change(Topic.PRINTERS), change(Topic.BEDS, "folder"));
  await pass(1000);
  expect([live.fresh.problem, live.bedsFresh.problem]).toEqual([
    "Couldn't refresh",
    "Couldn't refresh",
  ]);
  server.printersAnswer = async () => [{ id: "a", name: "a" }];
  server.foldersFail = false;
  // Covers the printers' retry, 5 s after the failure. Only a list can tell that b is gone, so the
  // retry has to come.
  await pass(6000);
  expect([names(), live.folders[0]?.name]).toEqual([["a"], "new"]);
  expect([live.fresh.problem, live.bedsFresh.problem]).toEqual(["", ""]);
});

test("what could not be read while the server was away is read as soon as it is back", async () => {
  await start();
  server.refuses = true;
  await server.hangUp();
  const load = vi.fn(async () => "found");
  // The sixth call succeeds, and the test shows that it comes with the new connection and not
  // before.
  for (let times = 0; times < 5; times++) load.mockRejectedValueOnce(new Error("lost"));
  const slot = new Slot<string>();
  void slot.request(load);
  await pass(80_000);
  expect([slot.data, load.mock.calls.length]).toEqual([undefined, 5]);
  server.refuses = false;
  // Longer than the longest wait of 15 s, so the stream has certainly been opened again.
  await pass(16_000);
  await server.say(change(Topic.UNSPECIFIED));
  // The slots that still owe a read are called from a timer, which needs this step to run.
  await pass(1);
  expect(slot.data).toBe("found");
});

test("after the clock was set back, the age of what is shown and a silent stream are told by it", async () => {
  vi.setSystemTime(7_200_000);
  await start();
  vi.setSystemTime(0);
  await server.say(change(Topic.STORAGE));
  // The clock now stands two hours before the last word. The size of the difference counts, not
  // its sign, so `heardAt` follows it back.
  expect(live.heardAt).toBe(0);
  vi.setSystemTime(7_200_000);
  await server.say(change(Topic.STORAGE));
  vi.setSystemTime(0);
  const opened = server.opened.length;
  // A signed difference would stay below the 50 s limit for two hours; its absolute value exceeds
  // it at the next check.
  await pass(80_000);
  expect(server.opened.length).toBeGreaterThan(opened);
});

test("the next try comes no later because the clock was set back", async () => {
  vi.setSystemTime(7_200_000);
  server.refuses = true;
  live.start();
  await pass(8000);
  const { length } = server.opened;
  vi.setSystemTime(0);
  dispatchEvent(new Event("online"));
  // The last try was at 7 s and the sign comes at 8 s, so the try is due at once. The wait is
  // measured with `performance.now()` rather than the date, and without another sign the one after
  // it is 15 s away.
  await pass(1000);
  expect(server.opened).toHaveLength(length + 1);
});
