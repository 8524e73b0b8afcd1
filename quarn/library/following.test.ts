/*
 * Follows one Onshape part through its whole life in the library on a clock that the test moves:
 * taken, edited, noticed, brought in as a new revision, and its bed moved once a person says so.
 * The steps build on each other, as each setting and notice is left to the next, so their order
 * matters.
 */
import { setImmediate } from "node:timers/promises";
import { create } from "@bufbuild/protobuf";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  BedSchema,
  BedState,
  LibraryService,
  NewPartSchema,
  NotificationService,
  OnshapeEagerness,
  SettingsService,
} from "../../protocol";
import { documentNamed } from "../onshape/catalogue";
import { workspaceOf } from "../onshape/documents";
import { editPart } from "../onshape/edits";
import { testQuarn } from "../test-quarn";

const MINUTE = 60_000;

test("a part that changes in Onshape is noticed within the hour, brought in when that is wanted, and its beds are asked about", async () => {
  // `setImmediate` stays real, because `during` needs it to let work outside the faked timers get
  // on.
  vi.useFakeTimers({ toFake: ["setTimeout", "setInterval", "Date", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const { quarn, client } = await testQuarn();
  const settings = client(SettingsService);
  const notices = client(NotificationService);
  const library = client(LibraryService);
  /** Time goes on, and what takes its own time comes to its end. */
  const during = async <T>(work: Promise<T> | undefined, minutes = 0): Promise<T | undefined> => {
    // With no work given, only the minutes count.
    let isOver = !work;
    // This keeps a failure from being reported as unhandled while time is still moving; the caller
    // meets it through the returned promise.
    work?.finally(() => (isOver = true)).catch(() => {});
    const end = Date.now() + minutes * MINUTE;
    while (!isOver || Date.now() < end) {
      await vi.advanceTimersByTimeAsync(1000);
      // A real turn of the event loop after each second while work is pending, but otherwise only
      // about once in ten minutes of faked time, which keeps long waits quick.
      if (!isOver || Date.now() % (10 * MINUTE) < 1000) await setImmediate();
    }
    return work;
  };

  await settings.setOnshapeSettings({ eagerness: OnshapeEagerness.QUIET });
  const doc = documentNamed("Desk things");
  const element = doc?.elements[0];
  const part = element?.parts.find(({ name }) => name === "Drawer handle");
  if (!doc || !element || !part) throw new Error("there is no handle");
  // A workspace and no version: only such a part is brought in by itself later on.
  const value = {
    ...{ documentId: doc.id, workspaceId: workspaceOf(doc).id },
    ...{ elementId: element.id, partId: part.id, partName: part.name },
  };
  const taken = create(NewPartSchema, { source: { case: "onshape", value } });
  const brought = await during(library.bringParts({ parts: [taken] }));
  const { entry, revision } = brought?.parts[0] ?? {};
  if (!entry || !revision) throw new Error("it was not brought in");
  const entryId = entry.id;
  const { id: revisionId, previewSha256 } = revision;
  // The bed is put straight into the records, holding revision 1, so that there is something to
  // ask about.
  const items = [{ id: "a", entryId, revisionId, revisionNumber: 1, previewSha256 }];
  const bed = { id: "bed", groupId: "bed", title: "Drawers", state: BedState.HELD, items };
  quarn.beds.put(create(BedSchema, bed));
  const update = () => quarn.entries.get(entryId)?.update;
  const listed = async () => (await notices.listNotifications({})).notifications;

  // The faked clock stands still between these two lines, so the time of the edit can be compared
  // exactly below.
  const editedAt = Date.now();
  editPart(quarn, "Drawer handle");
  // Longer than the hour after which a part is due, yet nothing is checked while the setting is
  // quiet.
  await during(undefined, 90);
  expect(update()?.changed).toBe(false);
  await settings.setOnshapeSettings({ eagerness: OnshapeEagerness.NORMAL });
  // The check is long due by now, so a minute is plenty for a look that comes every ten seconds.
  await during(undefined, 1);
  expect(update()).toMatchObject({ changed: true, changedAt: BigInt(editedAt) });
  expect(await listed()).toMatchObject([
    { title: "Drawer handle has changed in Onshape", entryId },
  ]);

  await settings.setOnshapeSettings({ autoUpdate: true });
  // Only the question about beds has choices, so this waits in steps of six seconds until the new
  // revision is in.
  while (!(await listed())[0]?.choices.length) await during(undefined, 0.1);
  expect(quarn.entries.get(entryId)).toMatchObject({
    revisionCount: 2,
    update: { changed: false },
  });
  // Bringing in a revision leaves the bed as it was until somebody answers.
  expect(quarn.beds.get("bed")?.items).toMatchObject([{ revisionNumber: 1 }]);
  const [question] = await listed();
  expect(question?.body).toContain("Drawers");
  const answer = { id: question?.id ?? "", choice: "move", device: "Here" };
  const moving = notices.answerNotification(answer);
  // Sent while the first answer is still being carried out: the first one counts from the start,
  // not from when the beds are moved.
  const late = notices.answerNotification({ ...answer, choice: "leave" });
  await expect(late).rejects.toThrow("answered already");
  await during(moving);
  expect(quarn.beds.get("bed")?.items).toMatchObject([{ revisionNumber: 2 }]);
  // Newest first: the question with its answer, then the earlier notice of the change, which no
  // longer stands.
  expect((await listed()).map(({ state, answer }) => answer || state)).toEqual([
    "move",
    "withdrawn",
  ]);
});
