import { untrack } from "svelte";
import type { ComputerFacts, OnboardingRecord, OnboardingStep } from "../../bridge/records";
import { hideBanner, showBanner } from "../data/banners.svelte";
import { computer } from "../data/computer.svelte";
import { followShell } from "../data/follow-shell";

const BANNER = "onboarding";

export const stepNames: Record<OnboardingStep, string> = {
  welcome: "Welcome",
  studio: "Bambu Studio",
  network: "Let quarn use the network",
  printer: "Add your printer",
  ready: "Get your printer ready",
  code: "Its access code",
  extras: "Onshape and notifications",
  done: "A first part",
};

/** The steps of the set-up walk-through; only Windows asks before it lets quarn use the network. */
export function stepsFor(platform: string): OnboardingStep[] {
  const steps = Object.keys(stepNames) as OnboardingStep[];
  return platform === "win32" ? steps : steps.filter((step) => step !== "network");
}

/** Where the set-up walk-through stands, as this page last knew it. The shell keeps the record. */
class Kept {
  current = $state.raw<OnboardingRecord>();
  /** The shell has said whether there is a record. */
  loaded = $state(false);
  open = $derived(this.current?.state === "open");

  take(record: OnboardingRecord | undefined): void {
    this.current = record;
    this.loaded = true;
  }
}

export const onboarding = new Kept();

/** This page's own records that the shell has not sent back yet, as texts, the oldest first. */
const sent: string[] = [];

function keep(record: OnboardingRecord): void {
  // A plain copy, without the fields that were taken out.
  const text = JSON.stringify(record);
  const plain: OnboardingRecord = JSON.parse(text);
  onboarding.take(plain);
  sent.push(text);
  window.quarn.setOnboarding(plain);
}

/** Asked for before this page knew where it was left, as a window is opened to continue it. */
let awaited = false;

/** Until the shell has sent back this page's newest record, whatever it says is older than that. */
function hear(record: OnboardingRecord | undefined): void {
  const first = !onboarding.loaded;
  if (sent.length === 0) onboarding.take(record);
  else if (JSON.stringify(record) === sent[0]) sent.shift();
  if (first && awaited) startOnboarding();
}

/** Opens the walk-through where it was left, or anew once it was finished. */
export function startOnboarding(): void {
  const { current, loaded } = onboarding;
  if (!loaded) {
    awaited = true;
    return;
  }
  if (current && current.state !== "done") keep({ ...current, state: "open" });
  else restartOnboarding();
}

export function restartOnboarding(): void {
  keep({ state: "open", step: "welcome" });
}

/**
 * Goes to a step and notes more on the way; a field given as undefined is taken out. An answer that
 * took a while names the step `from` which it was asked: when the person has gone elsewhere or put
 * the walk-through aside meanwhile, only what was learnt is noted.
 */
export function moveOnboarding(
  step: OnboardingStep,
  more: Partial<OnboardingRecord> = {},
  from = onboarding.current?.step,
): void {
  const { current } = onboarding;
  const left = current && (current.state !== "open" || current.step !== from);
  keep(left ? { ...current, ...more } : { ...current, ...more, state: "open", step });
}

export function pauseOnboarding(): void {
  if (onboarding.current) keep({ ...onboarding.current, state: "paused" });
}

export function finishOnboarding(): void {
  keep({ ...(onboarding.current ?? { step: "done" }), state: "done" });
}

/** Whether the walk-through should open by itself: for a new user only, and only once. */
export function shouldStart(
  { account, configured, hosting }: ComputerFacts,
  printers: { known: boolean; count: number },
): boolean {
  if (!onboarding.loaded || onboarding.current || account) return false;
  // A hosting computer is not configured until its server has started, and its page starts anew then.
  if (!configured) return !hosting;
  return hosting && printers.known && printers.count === 0;
}

/** Follows the shell's record and offers to continue while it is paused. */
export function watchOnboarding(): () => void {
  const { quarn } = window;
  const unsubscribe = followShell(quarn.onboarding, quarn.onOnboarding, hear);
  const stop = $effect.root(() => {
    $effect(() => {
      // Before the record has come, taking the banner down would forget that it was dismissed.
      if (!onboarding.loaded) return;
      const { current } = onboarding;
      untrack(() => banner(current));
    });
  });
  return () => {
    unsubscribe();
    stop();
  };
}

function banner(record: OnboardingRecord | undefined): void {
  if (record?.state !== "paused" || !computer().hosting) {
    hideBanner(BANNER);
    return;
  }
  showBanner({
    id: BANNER,
    tone: "info",
    title: "Finish setting up quarn",
    detail:
      record.step === "welcome" ? "It takes a few minutes" : `Next: ${stepNames[record.step]}`,
    actions: [{ label: "Continue", run: () => window.quarn.openWindow(":onboarding") }],
    dismissible: true,
    order: 10,
  });
}
