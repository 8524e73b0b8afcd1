import type { OnboardingRecord } from "../bridge/records";
import { track } from "./analytics";
import { readJson, replaceFile } from "./files";
import { userFile } from "./installation";
import { jsonText, textOf } from "./json";
import { login } from "./onshape/login";

/** Where the set-up walk-through stands, kept for the next start. */

let record: OnboardingRecord | undefined;

export const onboarding = () => record;

export function loadOnboarding(): void {
  const kept = readJson(userFile("onboarding.json"));
  const isWhole = kept?.step && ["open", "paused", "done"].includes(textOf(kept.state));
  record = isWhole ? (kept as unknown as OnboardingRecord) : undefined;
}

export async function setOnboarding(next: OnboardingRecord): Promise<void> {
  const previous = record;
  record = next;
  report(previous, next);
  await replaceFile(userFile("onboarding.json"), jsonText(next)).catch(() => {});
}

function report(
  previous: OnboardingRecord | undefined,
  { state, step, printer }: OnboardingRecord,
) {
  const before = previous?.state;
  if (state === "open") {
    if (before === "paused") track("onboarding_resumed", { step });
    else if (before !== "open") track("onboarding_started", { again: before === "done" });
    if (before !== "open" || previous?.step !== step) track("onboarding_step_viewed", { step });
  } else if (state === "paused" && before === "open") {
    track("onboarding_paused", { step });
  } else if (state === "done" && before !== "done") {
    void reportFinished(printer);
  }
}

async function reportFinished(picked: OnboardingRecord["printer"]) {
  const { printers, settings } = await import("./quarn-services");
  const [kept, list] = await Promise.all([
    settings.getSettings({}).catch(() => undefined),
    printers.listPrinters({}).catch(() => undefined),
  ]);
  const printer = list?.printers.find(({ id }) => id === picked?.serial);
  track("onboarding_finished", {
    printer_added: picked?.added === true,
    printer_takes_commands: printer?.controlAllowed ?? false,
    onshape_signed_in: login().state === "signed-in",
    studio_ready: kept?.slicer?.connected ?? false,
  });
}
