// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from "vitest";
import type { OnboardingRecord, OnshapeLogin, PickedPrinter } from "../../bridge/records";
// Each test loads it anew, which takes long only the first time.
import "./onboarding.svelte";

const KEY = "quarn.banners.dismissed";
const facts = {
  server: "",
  device: "",
  configured: true,
  hosting: true,
  platform: "linux",
  accent: "",
  version: "",
};

/** A shell that answers and pushes what the test says. */
function pushed<T>(answer: Promise<T>) {
  // Does nothing until subscribe replaces it, so an early push is lost rather than an error.
  let listener = (_now: T) => {};
  return {
    ask: () => answer,
    subscribe: (heard: (now: T) => void) => {
      listener = heard;
      return () => {};
    },
    push: (now: T) => listener(now),
  };
}

const setOnboarding = vi.fn();

async function page(answer: Promise<OnboardingRecord | undefined>) {
  // The record, the list of unanswered sends and the awaited flag live in the module, so each test
  // needs a new copy of it.
  vi.resetModules();
  const { flushSync } = await import("svelte");
  const shell = pushed(answer);
  const quarn = { onboarding: shell.ask, onOnboarding: shell.subscribe, setOnboarding };
  // The shell echoes each record at once, inside the call. That works because keep puts the text
  // in `sent` before it calls the shell, so the echo finds its match and is taken off.
  setOnboarding.mockImplementation((record) => shell.push(record));
  vi.stubGlobal("quarn", quarn);
  const { setComputer } = await import("../data/computer.svelte");
  setComputer(facts);
  const store = await import("./onboarding.svelte");
  const { banners, dismissBanner } = await import("../data/banners.svelte");
  store.watchOnboarding();
  // Runs the banner effect once before the shell's answer is in, while `loaded` is still false.
  flushSync();
  const shown = () => {
    flushSync();
    return banners.shown.map(({ title, detail }) => [title, detail]);
  };
  return { ...store, ...shell, shown, dismissBanner };
}

beforeEach(() => {
  // Dismissed banners are stored here and would otherwise carry over into the next test.
  localStorage.clear();
  setOnboarding.mockReset();
});

const paused: OnboardingRecord = { state: "paused", step: "code" };

test("a paused walk-through is offered again, until it is dismissed", async () => {
  localStorage.setItem(KEY, '["onboarding"]');
  const { push, shown, startOnboarding, pauseOnboarding } = await page(Promise.resolve(paused));
  // Gives the resolved answer a turn to reach the store.
  await Promise.resolve();
  expect(shown()).toEqual([]);
  // The first run of the effect must not have taken the banner down, as that would have erased
  // this entry.
  expect(localStorage.getItem(KEY)).toBe('["onboarding"]');
  // Opening takes the banner down and with it the old dismissal, so the pause that follows shows
  // it again.
  startOnboarding();
  expect(shown()).toEqual([]);
  pauseOnboarding();
  expect(shown()).toEqual([["Finish setting up quarn", "Next: Its access code"]]);
  push({ state: "paused", step: "welcome" });
  expect(shown()).toEqual([["Finish setting up quarn", "It takes a few minutes"]]);
  push({ state: "done", step: "done" });
  expect(shown()).toEqual([]);
});

test("a change that comes first is newer than the shell's answer", async () => {
  // Replaced while the promise is being built, so the real resolver is in place before it is
  // called below.
  let answer = (_record: OnboardingRecord) => {};
  const { onboarding, push } = await page(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  push(paused);
  // The answer arrives after the pushed change and must not overwrite it.
  answer({ state: "open", step: "welcome" });
  await Promise.resolve();
  expect(onboarding.current).toEqual(paused);
});

test("continued in a window that is only being made, it opens where it was left", async () => {
  // This answer never comes, so startOnboarding can only note that it was asked for.
  const { onboarding, startOnboarding, push } = await page(new Promise(() => {}));
  startOnboarding();
  expect(setOnboarding).not.toHaveBeenCalled();
  // The first word from the shell sets the record and then carries out the start that was waiting,
  // which keeps the step "code".
  push(paused);
  expect(onboarding.current).toEqual({ ...paused, state: "open" });
});

test("the record's way", async () => {
  const store = await page(Promise.resolve(undefined));
  await Promise.resolve();
  // With no record there is nothing to pause, so nothing is sent.
  store.pauseOnboarding();
  expect(setOnboarding).not.toHaveBeenCalled();
  const printer: PickedPrinter = {
    serial: "01S",
    name: "",
    model: "",
    host: "",
    lanOnly: true,
    added: false,
    byAddress: false,
  };
  store.moveOnboarding("ready", { printer, part: 2 });
  // The undefined field is lost when keep turns the record into JSON and back.
  store.moveOnboarding("printer", { part: undefined });
  expect(setOnboarding).toHaveBeenLastCalledWith({ state: "open", step: "printer", printer });
  // The comparison above treats an undefined field like an absent one, so absence is checked by
  // itself.
  expect("part" in (store.onboarding.current ?? {})).toBe(false);
  store.pauseOnboarding();
  store.startOnboarding();
  expect(store.onboarding.current).toEqual({ state: "open", step: "printer", printer });
  store.finishOnboarding();
  store.startOnboarding();
  // A finished record is not continued: it begins anew, and the printer noted before is gone.
  expect(store.onboarding.current).toEqual({ state: "open", step: "welcome" });
});

test("a late answer leaves a walk-through where the person put it", async () => {
  const { onboarding, moveOnboarding, pauseOnboarding, push } = await page(
    Promise.resolve(undefined),
  );
  await Promise.resolve();
  moveOnboarding("code");
  moveOnboarding("printer");
  // This answer was asked for at "code", but the person is at "printer" by now: the part is noted
  // and the step stays.
  moveOnboarding("extras", { part: 1 }, "code");
  expect(onboarding.current).toEqual({ state: "open", step: "printer", part: 1 });
  pauseOnboarding();
  // Here the step matches, but the walk-through is paused, which is enough to keep state and step
  // as they are.
  moveOnboarding("extras", { part: 2 }, "printer");
  expect(onboarding.current).toEqual({ state: "paused", step: "printer", part: 2 });

  const echoes: OnboardingRecord[] = [];
  // From here the shell holds its echoes back, so two records are on their way at once.
  setOnboarding.mockImplementation((record) => echoes.push(record));
  moveOnboarding("printer", { part: 3 });
  moveOnboarding("printer", { part: 4 });
  for (const echo of echoes) {
    push(echo);
    // The echo of part 3 is older than what the page holds. It only takes the oldest entry off
    // `sent`, and part 4 stays.
    expect(onboarding.current?.part).toBe(4);
  }
  // Both echoes are in and `sent` is empty, so a change from the shell counts again.
  push({ state: "done", step: "done" });
  expect(onboarding.current?.state).toBe("done");
});

test("it opens by itself only for a new user", async () => {
  const { shouldStart, onboarding, stepsFor } = await page(new Promise(() => {}));
  const none = { known: true, count: 0 };
  const fresh = { ...facts, configured: false, hosting: false };
  // Nothing starts before the shell has said whether there is a record.
  expect(shouldStart(fresh, none)).toBe(false);
  // Now it is known that there is none, which is different from not knowing yet.
  onboarding.take(undefined);
  // Two cases start: a computer neither configured nor hosting, and a configured host known to
  // have no printers. The rest each change one fact: printers not known yet, one printer, not
  // hosting, an account, or a host not configured yet.
  expect([
    shouldStart(fresh, none),
    shouldStart(facts, none),
    shouldStart(facts, { known: false, count: 0 }),
    shouldStart(facts, { known: true, count: 1 }),
    shouldStart({ ...facts, hosting: false }, none),
    shouldStart({ ...fresh, account: true }, none),
    shouldStart({ ...fresh, hosting: true }, none),
  ]).toEqual([true, true, false, false, false, false, false]);
  // Any record stops it, even a paused one.
  onboarding.take(paused);
  expect(shouldStart(fresh, none)).toBe(false);
  // There are eight steps; without "network", the third, seven are left.
  expect([stepsFor("win32")[2], stepsFor("linux").length]).toEqual(["network", 7]);
});

test("an ended Onshape login is told until it is signed in or out", async () => {
  // This test does not go through page(), so it resets the modules and stubs the shell itself.
  vi.resetModules();
  const first: OnshapeLogin = { state: "signed-out", name: "", ended: true, kept: true };
  const shell = pushed(Promise.resolve(first));
  vi.stubGlobal("quarn", { onshapeLogin: shell.ask, onOnshapeLogin: shell.subscribe });
  const { watchOnshapeLogin, onshapeLogin, NO_PASSWORD } = await import(
    "../data/onshape-login.svelte"
  );
  const { banners } = await import("../data/banners.svelte");
  watchOnshapeLogin();
  await Promise.resolve();
  const details = () => banners.shown.map(({ detail }) => detail);
  expect(details()).toEqual(["Parts cannot come from Onshape until you sign in again."]);
  // The text changes and there is still one banner, not a second beside it.
  shell.push({ ...first, kept: false });
  expect(details()).toEqual([`${NO_PASSWORD} Parts cannot come from Onshape until then.`]);
  // While the login is being checked the banner stays, though `ended` is already false; it goes
  // once signed in.
  shell.push({ ...first, ended: false, state: "checking" });
  expect(details()).toHaveLength(1);
  shell.push({ ...first, ended: false, state: "signed-in" });
  expect([details(), onshapeLogin.current.state]).toEqual([[], "signed-in"]);
});
