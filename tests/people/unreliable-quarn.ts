import type { DescService } from "@bufbuild/protobuf";
import { vi } from "vitest";
import { serve } from "../../pages/server/fake-server";
import { JobState } from "../../protocol";
import { routes } from "../../quarn/calls";
import { queued } from "../../quarn/queue/order";
import { testFolder, testQuarn } from "../../quarn/test-quarn";
import { follow } from "./due";
import { pass, random, wait } from "./play";

export type UnreliableQuarn = Awaited<ReturnType<typeof unreliableQuarn>>;

/** A quarn that is slow, cannot always be reached, and is stopped and started. */
export async function unreliableQuarn() {
  const folder = testFolder();
  let quarn = await testQuarn({ folder });
  let isDown = false;
  const faults = { on: false };
  const cut = (mendable: boolean) =>
    new Response(JSON.stringify({ code: "unavailable", message: "The connection dropped" }), {
      status: 503,
      headers: {
        "Content-Type": "application/json",
        "X-Quarn-Frayed": "quarn",
        ...(mendable && { "X-Quarn-Mendable": "1" }),
      },
    });
  const listen = () => {
    const { quarn: asked } = quarn;
    serve(routes(asked));
    follow(asked);
    const reach = fetch;
    vi.stubGlobal("fetch", async (address: string, request: RequestInit) => {
      if (!faults.on) return reach(address, request);
      // Parts are brought in slowly, and come when people have long gone on.
      await wait(random(address.endsWith("/BringParts") ? 6000 : 600));
      if (isDown || asked.isClosed || random(15) === 0) return cut(random(2) > 0);
      const answer = await reach(address, request);
      await wait(random(600));
      return asked.isClosed || random(15) === 0 ? cut(random(2) > 0) : answer;
    });
  };
  listen();
  return {
    faults,
    /** The one that runs now. */
    get now() {
      return quarn.quarn;
    },
    client: <S extends DescService>(service: S) => quarn.client(service),
    /** A printer takes the first print that is ready, or ends the one that it has. */
    print() {
      const { jobs } = quarn.quarn;
      const [job] = jobs.by("state", JobState.PRINTING);
      if (job) return jobs.put({ ...job, state: JobState.SUCCEEDED });
      const [next] = queued(quarn.quarn).ready;
      return next && jobs.put({ ...next, state: JobState.PRINTING, printerId: "printer" });
    },
    async restart() {
      isDown = true;
      quarn.close();
      await pass(random(3000));
      quarn = await testQuarn({ folder });
      isDown = false;
      listen();
    },
  };
}
