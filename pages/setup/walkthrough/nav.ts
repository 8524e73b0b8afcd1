import type { OnboardingStep } from "../../../bridge/records";
import { finishOnboarding, moveOnboarding, pauseOnboarding } from "../onboarding.svelte";

/** Where a step stands in the walk-through, and its ways out. */
export interface Nav {
  at: number;
  count: number;
  next: () => void;
  back: () => void;
  to: (step: OnboardingStep) => void;
  later: () => void;
}

/** The ways out of `step`. Once the person has left it some other way, they lead nowhere. */
export function navOf(steps: readonly OnboardingStep[], step: OnboardingStep): Nav {
  const at = Math.max(0, steps.indexOf(step));
  const go = (index: number) => {
    const next = steps[Math.max(0, index)];
    if (next) moveOnboarding(next, {}, step);
    else finishOnboarding();
  };
  return {
    at,
    count: steps.length,
    next: () => go(at + 1),
    back: () => go(at - 1),
    to: (name) => go(steps.indexOf(name)),
    later: pauseOnboarding,
  };
}
