// @vitest-environment jsdom
import type { MessageInitShape } from "@bufbuild/protobuf";
import { flushSync, mount, unmount } from "svelte";
import { expect, test, vi } from "vitest";
import { type TaskSchema, TaskService, TaskState } from "../../../protocol";
import { computer, setComputer } from "../../data/computer.svelte";
import { serve } from "../../server/fake-server";
import { live } from "../../server/live.svelte";
import Tasks from "./Tasks.svelte";

test("nothing comes over a job that is pointed at when another one begins", async () => {
  setComputer({ ...computer(), configured: true });
  const tasks: MessageInitShape<typeof TaskSchema>[] = [
    { id: "a", name: "Box", bedId: "box", state: TaskState.FAILED },
  ];
  // The handler hands out the same array each time, so a task pushed later is in the next answer.
  serve(({ service }) => service(TaskService, { listTasks: () => ({ tasks }) }));
  const jobs = mount(Tasks, { target: document.body });
  const button = document.querySelector("button");
  button?.click();
  const failures = await vi.waitFor(() => {
    const found = document.querySelector(".failures");
    expect(found).not.toBeNull();
    return found as Element;
  });
  // Sends one pointer event to the failures and counts the progress bars then in the dialog.
  const bars = (after: string) => {
    failures.dispatchEvent(new PointerEvent(after, { bubbles: true }));
    flushSync();
    return document.querySelectorAll("[role=dialog] [role=progressbar]").length;
  };
  bars("pointermove");
  tasks.push({ id: "b", name: "Lid", state: TaskState.RUNNING });
  // Raising this count makes the component ask for the list again.
  live.tasks++;
  // The button already tells of the new job, so the bars missing below are held back and not
  // merely late.
  await vi.waitFor(() => expect(button?.ariaLabel).toBe("Jobs: 1 job in hand, 1 failed"));
  // While the pointer moves over the failures nothing is put in; after the click the bars appear.
  expect([bars("pointermove"), bars("click")]).toEqual([0, 2]);
  unmount(jobs);
});
