/*
 * Prints a quarn's answers on the terminal, as lines for people or as plain JSON. Each command
 * makes one `call` and catches nothing, so a failure reaches whoever ran it. The protocol's JSON
 * may leave out fields that hold their default value, which is why fields are optional and get a
 * fallback here.
 */
import { call } from "./connection";

/**
 * Cuts off the enum's own name: "JOB_STATE_QUEUED" becomes "queued". A missing name gives an empty
 * text.
 */
const words = (name = "") => name.replace(/^[A-Z_]*?_(?:STATUS|STATE)_/, "").toLowerCase();

interface Printer {
  name: string;
  online?: boolean;
  status?: string;
  current?: { name?: string; percent?: number; remainingMinutes?: number };
}

/** `quarn printers`: a line for each. */
export async function listPrinters(): Promise<void> {
  const { printers = [] } = await call<{ printers?: Printer[] }>("PrinterService/ListPrinters");
  if (printers.length === 0) console.log("No printers yet: add one in the application");
  for (const { name, online, status, current } of printers) {
    // Nothing is added when no minutes are left or known; a missing percentage counts as 0.
    const left = current?.remainingMinutes
      ? `  ${current.name}, ${current.percent ?? 0}%, ${current.remainingMinutes} min left`
      : "";
    console.log(`${name}  ${online ? words(status) : "offline"}${left}`);
  }
}

interface Job {
  name: string;
  state?: string;
  later?: boolean;
  waiting?: string;
}

/** `quarn queue`: what prints next, in order. */
export async function listQueue(): Promise<void> {
  const { jobs = [] } = await call<{ jobs?: Job[] }>("QueueService/ListQueue");
  if (jobs.length === 0) console.log("Nothing is queued");
  for (const { name, state, later, waiting } of jobs) {
    // `later` goes before the state, whatever that is.
    const standing = later ? "later" : words(state) === "queued" ? "ready" : words(state);
    console.log([standing, name, waiting].filter(Boolean).join("  "));
  }
}

/** `quarn call Service/Method '{…}'`: any call of the protocol. */
export async function callAny([method = "", request = "{}"]: string[]): Promise<void> {
  // Also catches a missing name, before anything is sent.
  if (!/^\w+Service\/\w+$/.test(method))
    throw new Error("name the call, as in QueueService/ListQueue");
  console.log(JSON.stringify(await call(method, JSON.parse(request)), null, 2));
}
