/*
 * Measures how long calls and camera pictures wait while the server is busy with a print. Two
 * loops keep asking in the background, and each notes its longest wait in a variable that both the
 * loops and the stretches of work share. Three stretches run in turn: a plain plate, the same job
 * with a mesh of 2,000,000 triangles, and the end of the job until its film is there. The first is
 * the base that the others are compared with.
 */
import { createHash } from "node:crypto";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { openApplication } from "../tests/application";
import { type Figure, SEEN } from "../tools/figure";
import { knot } from "./knot";

/**
 * With a second for each percent, one stretch of printing lasts about 12 seconds.
 */
const PERCENTS = 12;
const EACH_MS = 1000;
const WATCHED_MS = 500;
const CALL_MS = 5;

const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));

/**
 * The fields that are used here; the slice is kept whole, so that it can be sent back with another
 * mesh.
 */
interface Job {
  id: string;
  printerId: string;
  state: string;
  slice: object;
}

/** How long calls wait while a plate of two million triangles prints, is watched, and is filmed. */
export default async function measure(): Promise<Figure[]> {
  const application = await openApplication();
  try {
    const { data, server, window, simulation } = application;
    await window.getByText("Alder").first().waitFor();
    const token = readFileSync(join(data, "host/app.token"), "utf8").trim();
    const headers = { authorization: `Bearer ${token}`, "content-type": "application/json" };
    const { list } = await simulation<{ list: Job[] }>({ list: "jobs" });
    const job = list.find(({ state }) => state === "JOB_STATE_PRINTING");
    if (!job) throw new Error("Nothing prints.");
    const { id, printerId, slice } = job;

    // Both loops look at this before they ask again, and it is their one way to end.
    let isOver = false;
    let [call, picture] = [0, 0];
    const again = async (
      pause: number,
      ask: () => Promise<unknown>,
      told: (ms: number) => void,
    ) => {
      // The next question waits for the last answer and a pause, so each loop has at most one open
      // at a time.
      while (!isOver) {
        const asked = performance.now();
        await ask();
        told(performance.now() - asked);
        await wait(pause);
      }
    };
    // The promise is kept and not awaited yet, so that the loops run beside the work below.
    const asking = Promise.all([
      again(
        CALL_MS,
        () => simulation({ streams: true }),
        (ms) => {
          call = Math.max(call, ms);
        },
      ),
      again(
        WATCHED_MS,
        async () => (await fetch(`${server}/camera/${printerId}`, { headers })).arrayBuffer(),
        (ms) => {
          picture = Math.max(picture, ms);
        },
      ),
    ]);
    /** The longest that a call and a picture waited meanwhile. */
    const during = async (work: () => Promise<unknown>) => {
      // The longest waits start from zero for each stretch, so that a slow one before does not
      // count for the next.
      [call, picture] = [0, 0];
      await work();
      return { call, picture };
    };
    // The first stretch goes from 40 to 51 percent and the second from 60 to 71, so progress never
    // runs backwards.
    const print = async (from: number) => {
      for (let percent = from; percent < from + PERCENTS; percent++) {
        await simulation({ printer: printerId, set: { current: { percent } } });
        await wait(EACH_MS);
      }
    };

    const plain = await during(() => print(40));
    // 2000 × 500 segments of two triangles make 2,000,000, in a file of 84 + 50 × 2,000,000 =
    // 100,000,084 bytes.
    const mesh = knot(2000, 500);
    const meshSha256 = createHash("sha256").update(mesh).digest("hex");
    // A file lies under its own hash, in a folder named by the first two digits. It has to be
    // written before the job names it, or the server would look for a mesh that is not there.
    const folder = join(data, "host/files", meshSha256.slice(0, 2));
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, meshSha256), mesh);
    // The other fields of the slice are sent along unchanged, with the new hash in place of the
    // old.
    await simulation({ job: id, set: { slice: { ...slice, meshSha256 } } });
    const fine = await during(() => print(60));

    const isFilmed = async () => {
      const path = `${server}/quarn.v1.HistoryService/GetJob`;
      const asked = { method: "POST", headers, body: JSON.stringify({ id }) };
      const answer = await (await fetch(path, asked)).json();
      return Boolean(answer.job.timelapse);
    };
    const ended = performance.now();
    const filmed = await during(async () => {
      await simulation({ job: id, set: { state: "JOB_STATE_SUCCEEDED" } });
      // The job is asked about once a second, so the time until the film is there may be about a
      // second too long.
      while (!(await isFilmed())) await wait(EACH_MS);
    });
    const seconds = (performance.now() - ended) / 1000;
    // This has to come before the wait for the loops, which would otherwise go on asking without
    // end.
    isOver = true;
    await asking;
    const unit = "ms";
    // A busy computer keeps all of them waiting alike.
    const longer = (what: string, ms: number, than: number) => ({
      ...{ what: `as much longer ${what}`, is: Math.max(0, ms - than), unit },
      ...SEEN,
    });
    // Differences do not go below zero: 55 ms against a plain 20 gives 35, and 15 against 20 gives
    // 0. The plain wait and the seconds for the film are told without a limit.
    return [
      { what: "calls wait while a plain plate prints, watched", is: plain.call, unit },
      longer("while one of 2,000,000 triangles does", fine.call, plain.call),
      longer("for its pictures", fine.picture, plain.picture),
      longer("while its film is made", filmed.call, plain.call),
      { what: "until that is there", is: seconds, unit: "s" },
    ];
  } finally {
    await application.close();
  }
}
