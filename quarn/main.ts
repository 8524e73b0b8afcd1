/*
 * Starts the program from its command line: the first argument picks a mode, the others go to that
 * mode's function, and whatever it throws ends as one sentence on stderr with exit code 1. The
 * host and the agent also end on SIGTERM, SIGINT or the close of a piped input. Once it is up, the
 * host prints its address as a line of JSON.
 */
import { fstatSync } from "node:fs";
import { runAgent } from "./agent";
import { serveExtension } from "./browser-extension";
import { callAny, listPrinters, listQueue } from "./command-line";
import { drawDemonstration } from "./draw";
import { host } from "./host";
import { workWith } from "./own-program";
import { find, join } from "./pairing/find";
import { sentenceOf, unkept } from "./refusals";
import { isSeed } from "./seeds";
import { VERSION } from "./version";
import { FOR_OTHER } from "./work-for-other";

const HELP = `quarn ${VERSION}

  quarn host -data FOLDER [-with-app]   hold the queue and run the printers
  quarn agent -onshape                  reach Onshape for the quarn in use
  quarn find [--json]                   the quarns on this network
  quarn join CODE [ADDRESS]             use the quarn on another computer that made the code

  quarn printers                        what the printers do
  quarn queue                           what prints next
  quarn call SERVICE/METHOD [JSON]      any call to the quarn in use

  quarn draw                            make ready what a demonstration shows
`;

/** Ends with the program that started this one, which only ever closes the pipe. */
function endWithInput(end: () => void): void {
  // Descriptor 0 is standard input. Only a pipe or socket is watched: input from /dev/null, for
  // instance, ends at once and would stop the program right after its start.
  const input = fstatSync(0);
  if (!input.isFIFO() && !input.isSocket()) return;
  // The end event comes only when the stream is read, so resume reads and drops whatever arrives.
  process.stdin.on("end", end).on("error", end).resume();
}

async function runHost(args: string[]): Promise<void> {
  // Without -data, indexOf gives -1 and this picks the first argument, which is why the next line
  // also asks whether the switch is there.
  const folder = args[args.indexOf("-data") + 1];
  if (!args.includes("-data") || !folder) throw new Error("say where the data lies: -data FOLDER");
  const { QUARN_SIMULATION_SECRET, QUARN_SIMULATION_SEED, QUARN_SIMULATION_SPEED } = process.env;
  workWith(process.argv[1]);
  // An unset, unreadable or zero speed becomes 1, as Number gives NaN or 0 for it.
  const running = await host(folder, {
    secret: QUARN_SIMULATION_SECRET,
    seed: isSeed(QUARN_SIMULATION_SEED) ? QUARN_SIMULATION_SEED : "empty",
    speed: Number(QUARN_SIMULATION_SPEED) || 1,
  });
  const end = () => {
    running.close();
    process.exit(0);
  };
  process.on("SIGTERM", end).on("SIGINT", end);
  endWithInput(end);
  console.log(JSON.stringify({ server: running.address }));
  // Node loads all that is the web's at its first use, which would hold up the first answer.
  new Headers();
}

function agent(): Promise<void> {
  const end = () => process.exit(0);
  process.on("SIGTERM", end).on("SIGINT", end);
  endWithInput(end);
  return runAgent();
}

const MODES: Record<string, (args: string[]) => Promise<void>> = {
  host: runHost,
  agent,
  find,
  join,
  printers: listPrinters,
  queue: listQueue,
  call: callAny,
  draw: drawDemonstration,
  ...FOR_OTHER,
};

async function main([mode = "", ...args]: string[]): Promise<void> {
  // Browsers start it with the extension's address as its first argument.
  const run = mode.startsWith("chrome-extension://") ? serveExtension : MODES[mode];
  if (run) return run(args);
  console.log(HELP);
  // No mode at all, or help with any number of dashes, exits with 0; an unknown word prints the
  // same text but exits with 2.
  if (mode && !/^-*help$/.test(mode)) process.exitCode = 2;
}

/** The switch is for Electron, on which it runs where there is no Node. */
const asked = process.argv.slice(2).filter((argument) => argument !== "--no-sandbox");

main(asked).catch((error: unknown) => {
  console.error(sentenceOf(unkept(error)));
  process.exit(1);
});
