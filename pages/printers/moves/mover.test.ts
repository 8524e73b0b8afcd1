// @vitest-environment jsdom
import { Code, ConnectError } from "@connectrpc/connect";
import { expect, test, vi } from "vitest";
import { Axis, PrinterService } from "../../../protocol";
import { serve } from "../../server/fake-server";
import { Mover } from "./mover.svelte";

// The server holds each answer back until the test gives it, so what is sent and what still waits
// can be checked between the steps.
test("moves go one after another to the printer they were pressed for, past a refusal", async () => {
  const taken: string[] = [];
  // Each jog that reaches the server leaves its resolver here, so the length tells how many moves
  // were really sent.
  const answers: (() => void)[] = [];
  const wait = () => new Promise<void>((answer) => answers.push(answer));
  serve(({ service }) =>
    service(PrinterService, {
      jog: async ({ printerId, millimeters }) => {
        taken.push(`${printerId} ${millimeters}`);
        await wait();
        if (millimeters === 1) throw new ConnectError("It is stuck", Code.FailedPrecondition);
        return {};
      },
      home: ({ printerId }) => {
        taken.push(`${printerId} home`);
        return {};
      },
    }),
  );
  let open = "a";
  const mover = new Mover(() => open);
  void mover.jog({ axis: Axis.X, millimeters: 1 });
  void mover.jog({ axis: Axis.X, millimeters: 2 });
  mover.asking = true;
  const homed = mover.home();
  // The mover asks for its printer at the press. Changing it now, with three moves pending, must
  // leave all of them with "a".
  open = "b";
  expect([mover.pending, mover.asking]).toEqual([3, false]);

  await vi.waitFor(() => expect(answers).toHaveLength(1));
  expect(taken).toEqual(["a 1"]);
  answers[0]?.();
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  expect(mover.error).toBe("It is stuck");
  expect([mover.pending, mover.answered]).toEqual([2, 1]);
  answers[1]?.();
  await homed;
  expect(taken).toEqual(["a 1", "a 2", "a home"]);
  // The two moves that succeed settle without a refusal, which leaves the earlier error in place.
  // Only another press would empty it.
  expect([mover.pending, mover.answered, mover.error]).toEqual([0, 3, "It is stuck"]);
});

test("all moves are sent while the printer answers; what waits behind one without an answer is dropped, and told", async () => {
  vi.useFakeTimers();
  const taken: number[] = [];
  let answerMs = 700;
  serve(({ service }) =>
    service(PrinterService, {
      jog: async ({ millimeters }) => {
        taken.push(millimeters);
        await new Promise((done) => setTimeout(done, answerMs));
        return {};
      },
    }),
  );
  const mover = new Mover(() => "a");
  const press = (millimeters: number) => void mover.jog({ axis: Axis.X, millimeters });
  const presses = Array.from({ length: 10 }, (_, place) => place);
  presses.forEach(press);
  // Ten answers of 700 ms in a row take 7000 ms, longer than the 5000 ms limit. Nothing is
  // dropped, because the limit starts anew with each move that is sent.
  await vi.advanceTimersByTimeAsync(8000);
  expect([taken, mover.pending, mover.error]).toEqual([presses, 0, ""]);

  answerMs = 9000;
  taken.length = 0;
  [1, 2, 3].forEach(press);
  await vi.advanceTimersByTimeAsync(6000);
  const dropped = expect.stringContaining("not sent");
  // These presses have the places 11 to 13. After 5000 ms without an answer to 11, the two behind
  // it are settled as not sent, so pending falls from 3 to 1.
  expect([taken, mover.pending, mover.error]).toEqual([[1], 1, dropped]);
  // Place 14 lies past the dropped mark of 13, so this move is still sent once the first is
  // answered at 9000 ms. It is answered at 18,000 ms, within the 19,000 ms that pass in all.
  press(4);
  await vi.advanceTimersByTimeAsync(13_000);
  expect([taken, mover.pending, mover.error]).toEqual([[1, 4], 0, ""]);
  vi.useRealTimers();
});
