// @vitest-environment jsdom
import { flushSync } from "svelte";
import { afterEach, expect, test } from "vitest";
import { NoteEdit } from "./note-edit.svelte";

/** As the server has it. */
let note = $state("");
let leave = () => {};
// Ends the effects of the edit opened last, so that it no longer follows the note that the next
// test changes.
afterEach(() => leave());

/**
 * Opens the note as its page would. Effects made outside a component need a root, and flushSync
 * runs them before the edit is handed back. Drafts are stored by job id, so each test uses ids of
 * its own.
 */
function open(jobId: string): NoteEdit {
  let edit!: NoteEdit;
  leave = $effect.root(() => {
    edit = new NoteEdit(jobId, () => note);
  });
  flushSync();
  return edit;
}

function hear(text: string) {
  note = text;
  flushSync();
}

test("what is typed while a note is being saved is still to be saved, and no read takes it", async () => {
  hear("");
  const edit = open("a");
  hear("warped");
  expect(edit.text).toBe("warped");
  edit.text = "warped, with";
  let taken = () => {};
  // The send stays open until taken() is called, which leaves room to type during the save. Only
  // "warped, with" counts as saved afterwards, so the longer text is still changed.
  const saving = edit.save(() => new Promise<void>((done) => (taken = done)));
  edit.text = "warped, with a brim";
  taken();
  await saving;
  expect(edit.changed).toBe(true);
  hear("warped, with");
  expect([edit.text, edit.changed]).toEqual(["warped, with a brim", true]);
  await edit.save(async () => {});
  hear("warped, with a brim");
  // The second save left text and saved equal, so a note from the server may replace the text
  // again.
  hear("said elsewhere");
  expect([edit.text, edit.changed]).toEqual(["said elsewhere", false]);
});

test("what somebody else saves is told before it is replaced, one's own words are not", async () => {
  hear("old");
  const edit = open("e");
  // While nothing is typed, each read also becomes the note that the person's words begin with, so
  // typing "half" next reports nothing of somebody else's.
  hear("read while nothing is typed");
  edit.text = "half";
  expect(edit.theirs).toBeUndefined();
  hear("theirs");
  expect([edit.text, edit.theirs]).toEqual(["half", "theirs"]);
  leave();
  // Both the draft and the note it was begun with come back from storage; without the second,
  // "theirs" would pass for the starting point and be replaced unannounced.
  const again = open("e");
  expect([again.text, again.theirs]).toEqual(["half", "theirs"]);
  let taken = () => {};
  const saving = again.save(() => new Promise<void>((done) => (taken = done)));
  again.text = "half of it";
  // The server already tells the note being sent. It equals what was sent, so it is not taken for
  // somebody else's, although the text has moved on.
  hear("half");
  expect(again.theirs).toBeUndefined();
  taken();
  await saving;
  expect([again.changed, again.theirs]).toEqual([true, undefined]);
});

test("a refused note stays to be saved, also when its page is left and opened again", async () => {
  hear("old");
  const edit = open("b");
  edit.text = "new";
  await expect(edit.save(() => Promise.reject(new Error("full")))).rejects.toThrow("full");
  leave();
  expect(open("c").text).toBe("old");
  leave();
  const again = open("b");
  expect([again.text, again.changed]).toEqual(["new", true]);
  // Typing the server's own words again leaves nothing to save, so the effect drops the draft, and
  // the last open shows the server's empty note.
  again.text = "old";
  flushSync();
  leave();
  hear("");
  expect(open("b").text).toBe("");
});

test("a note that is taken after its page was left is no draft any more", async () => {
  hear("");
  const edit = open("d");
  edit.text = "warped";
  flushSync();
  let taken = () => {};
  const saving = edit.save(() => new Promise<void>((done) => (taken = done)));
  // Leaving stops the effect that would have dropped the draft, so save itself has to remove it
  // once the note is taken.
  leave();
  taken();
  await saving;
  hear("said elsewhere");
  expect(open("d").text).toBe("said elsewhere");
});
