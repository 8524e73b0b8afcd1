// @vitest-environment jsdom

import { create } from "@bufbuild/protobuf";
import { Code, ConnectError } from "@connectrpc/connect";
import { expect, test, vi } from "vitest";
import { JobSchema, PrinterService, QueueService } from "../../protocol";
import { serve } from "../server/fake-server";
import { live } from "../server/live.svelte";
import { QueueActions } from "./actions.svelte";
import { forecast } from "./forecast.svelte";
import { moveJob } from "./move-job";

const shown = () => live.queue.map(({ id }) => id).join(" ");

// Moving a to the end gives b a x, then x before b gives x b a, both while the server still holds
// back its answer to a.
test("moved prints take their places at once, and reach the server one after another", async () => {
  const asked: string[] = [];
  // Set once the server is asked to move a, so the test picks the moment of refusal.
  let refuse = (_: unknown) => {};
  serve((router) =>
    router.service(QueueService, {
      listQueue: () => ({ jobs: [{ id: "a" }, { id: "b" }, { id: "x", later: true }] }),
      moveJob({ jobId }) {
        asked.push(jobId);
        return jobId === "a" ? new Promise((_, reject) => (refuse = reject)) : {};
      },
    }),
  );
  await live.refreshQueue();
  // The expectation is attached before the refusal, so the rejection does not go unhandled.
  const refused = expect(moveJob("a", "", false)).rejects.toThrow("busy");
  expect(shown()).toBe("b a x");
  const taken = moveJob("x", "b", false);
  expect(shown()).toBe("x b a");
  // x is shown as moved but not yet sent, since its request is chained behind that of a.
  await vi.waitFor(() => expect(asked).toEqual(["a"]));
  refuse(new ConnectError("busy", Code.FailedPrecondition));
  await refused;
  // Only the move of a is taken back. The move of x still stands, now on top of the order a b x.
  expect(shown()).toBe("a x b");
  await taken;
  expect(asked).toEqual(["a", "x"]);
  // This server lists a b x whatever it is asked, so that order returns once no move is pending.
  expect(shown()).toBe("a b x");
});

test("the queue is planned anew once a moved print is where it was put", async () => {
  let first = "a";
  serve((router) =>
    router.service(QueueService, {
      listQueue: () => ({ jobs: [{ id: "a" }, { id: "b" }] }),
      // Planning in the middle of the move yields a plan with a still first, which the refresh
      // after the move has to replace.
      async moveJob({ jobId }) {
        // The page shows the move already.
        await forecast.refresh();
        first = jobId;
        return {};
      },
      forecast: () => ({ lanes: [{ prints: [{ jobId: first }] }] }),
    }),
  );
  await new QueueActions().move("b", "a", false);
  // The move does not wait for its last refresh, so the plan is polled for.
  await vi.waitFor(() => expect(forecast.plan?.lanes[0]?.prints[0]?.jobId).toBe("b"));
});

test("a print is taken off once, also while the codes that it waits on are still being cleared", async () => {
  const asked: string[] = [];
  serve((router) => {
    // Never settles, so clearing stays under way for the whole test.
    router.service(PrinterService, { clearErrors: () => new Promise(() => {}) });
    router.service(QueueService, {
      cancelJob({ jobId }) {
        asked.push(jobId);
        return {};
      },
    });
  });
  const actions = new QueueActions();
  const job = create(JobSchema, { id: "a", waitingOnCodes: ["alder"] });
  void actions.clear(job);
  // The key is made of deed and job: "take a" is not held up by "clear a", but the second "take a"
  // returns at once.
  await Promise.all([actions.take(job), actions.take(job)]);
  expect(asked).toEqual(["a"]);
});
