import { having } from "../../../rules/search-words";
import { UID_MIN, uidLetters } from "../../../rules/uids";
import { message } from "../../data/formats";
import { router } from "../../data/router.svelte";
import { keep } from "../../server/compare";
import { live } from "../../server/live.svelte";
import { history } from "../../server/transport";
import {
  bedsFound,
  bedsNamed,
  jobFound,
  printersFound,
  routeOf,
  type SearchResult,
  uidFound,
} from "./results";

/** The server is asked once typing has paused this long. */
const PAUSE_MS = 160;
const MOST_PRINTS = 6;
const MOST_COPIES = 5;

/** The window's one search: printers and beds at once, prints and copies from the server. */
export class Finder {
  open = $state(false);
  query = $state("");
  /** The server is being asked, or about to be. */
  busy = $state(false);
  /** Why the server could not be asked; empty when it answered. */
  problem = $state("");
  prints = $state.raw<SearchResult[]>([]);
  copies = $state.raw<SearchResult[]>([]);
  results = $derived.by(() => {
    const found = [
      ...printersFound(live.printers, this.query),
      ...bedsFound(this.#beds, live.folders, live.printers, this.query),
      ...(this.query.trim() ? [...this.prints, ...this.copies] : []),
    ];
    this.#found = keep(this.#found, found);
    return this.#found;
  });

  // The printers change every second. Thousands of beds are not searched again for that, nor are
  // the same results drawn again.
  #beds = $derived(bedsNamed(live.beds, this.query));
  #found: SearchResult[] = [];
  #timer: ReturnType<typeof setTimeout> | undefined;
  /** Only the latest ask's answers are taken. */
  #asking = 0;

  toggle(): void {
    if (this.open) this.close();
    else this.start();
  }

  start(): void {
    this.open = true;
  }

  close(): void {
    this.open = false;
    this.query = "";
    this.forget();
  }

  pick(result: SearchResult): void {
    router.go(routeOf(result.id));
    this.close();
  }

  /** Takes the text as it is now typed. Of what another one found, only that stays which has it too. */
  ask(typed: string): void {
    const text = typed.trim();
    if (!text) {
      this.forget();
      return;
    }
    clearTimeout(this.#timer);
    const ask = ++this.#asking;
    this.busy = true;
    const isFound = having(text);
    const stays = ({ title, where }: SearchResult) => isFound(`${title} ${where}`);
    this.prints = this.prints.filter(stays);
    this.copies = this.copies.filter(stays);
    this.#timer = setTimeout(() => this.#search(text, ask), PAUSE_MS);
  }

  forget(): void {
    clearTimeout(this.#timer);
    this.#asking++;
    this.busy = false;
    this.problem = "";
    this.prints = [];
    this.copies = [];
  }

  async #search(text: string, ask: number): Promise<void> {
    const letters = uidLetters(text);
    const isUid = letters.length >= UID_MIN;
    if (!isUid) this.copies = [];
    // A list whose search fails is emptied: what it held belongs to another text.
    let problem = "";
    const take = async (found: Promise<SearchResult[]>, show: (found: SearchResult[]) => void) => {
      const results = await found.catch((error) => {
        problem = message(error);
        return [];
      });
      if (ask === this.#asking) show(results);
    };
    const prints = take(findPrints(text), (found) => {
      this.prints = found;
    });
    // Copies stand under the prints, which would push them away from whoever wants to open one.
    const copies = Promise.all([isUid ? findCopies(letters) : [], prints]).then(([found]) => found);
    const shown = take(copies, (found) => {
      this.copies = found;
    });
    await Promise.all([prints, shown]);
    if (ask !== this.#asking) return;
    this.busy = false;
    this.problem = problem;
  }
}

async function findPrints(text: string): Promise<SearchResult[]> {
  const { jobs } = await history.listJobs({ text, limit: MOST_PRINTS });
  return jobs.map((job) => jobFound(job, live.printers));
}

async function findCopies(letters: string): Promise<SearchResult[]> {
  const { matches } = await history.searchUids({ text: letters, limit: MOST_COPIES });
  return matches.map(uidFound);
}

export const finder = new Finder();
