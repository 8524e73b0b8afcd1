// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from "vitest";
import { onboarding, pauseOnboarding, stepsFor } from "../onboarding.svelte";
import { navOf } from "./nav";

beforeEach(() => {
  vi.stubGlobal("quarn", { setOnboarding() {} });
});

test("each way leads to its step, and none once the person has left", () => {
  const steps = stepsFor("linux");
  // Puts the store on the step and builds the ways out for that same step. The cast lets in names
  // that are not in the list.
  const at = (step: string) => {
    onboarding.take({ state: "open", step: step as "done" });
    return navOf(steps, step as "done");
  };
  const now = () => [onboarding.current?.state, onboarding.current?.step];

  at("studio").next();
  expect(now()).toEqual(["open", "printer"]);
  // Back from index 0 asks for -1, which is raised to 0, so the first step stays.
  at("welcome").back();
  expect(now()).toEqual(["open", "welcome"]);
  at("printer").to("extras");
  expect(now()).toEqual(["open", "extras"]);
  // There is no step after the last one, so this finishes the walk-through.
  at("done").next();
  expect(now()).toEqual(["done", "done"]);
  // Kept on another system, or by a later version.
  expect([at("network").at, at("colours").at]).toEqual([0, 0]);

  // Taken before the pause and called after it, as a late click would.
  const { next } = at("welcome");
  pauseOnboarding();
  next();
  expect(now()).toEqual(["paused", "welcome"]);
});
