import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createRouterTransport } from "@connectrpc/connect";
import { beforeEach, expect, test, vi } from "vitest";
import type { OnboardingRecord } from "../bridge/records";
import { PrinterService } from "../protocol";
import { loadOnboarding, onboarding, setOnboarding } from "./onboarding";

const shell = vi.hoisted(() => ({ folder: "", events: [] as unknown[][] }));
vi.mock("electron", () => ({ app: { getPath: () => shell.folder } }));
vi.mock("./analytics", () => ({ track: (...event: unknown[]) => void shell.events.push(event) }));
vi.mock("./forwarding/transport", () => ({
  // The settings cannot be had.
  transport: createRouterTransport(({ service }) =>
    service(PrinterService, {
      listPrinters: () => ({ printers: [{ id: "01P", controlAllowed: true }] }),
    }),
  ),
}));

beforeEach(() => {
  shell.folder = mkdtempSync(join(tmpdir(), "quarn-onboarding-"));
  return () => rmSync(shell.folder, { recursive: true });
});

test("the walk-through is told of once for each change, and is there at the next start", async () => {
  const picked = { serial: "01P", added: true } as OnboardingRecord["printer"];
  const changes: OnboardingRecord[] = [
    { state: "open", step: "welcome" },
    { state: "open", step: "welcome" },
    { state: "paused", step: "printer" },
    { state: "open", step: "printer" },
    { state: "done", step: "done", printer: picked },
  ];
  for (const change of changes) await setOnboarding(change);
  await vi.waitFor(() => expect(shell.events).toHaveLength(6));
  expect(shell.events).toEqual([
    ["onboarding_started", { again: false }],
    ["onboarding_step_viewed", { step: "welcome" }],
    ["onboarding_paused", { step: "printer" }],
    ["onboarding_resumed", { step: "printer" }],
    ["onboarding_step_viewed", { step: "printer" }],
    [
      "onboarding_finished",
      {
        printer_added: true,
        printer_takes_commands: true,
        onshape_signed_in: false,
        studio_ready: false,
      },
    ],
  ]);
  await loadOnboarding();
  expect(onboarding()).toEqual(changes.at(-1));
});

test("a damaged record counts as none", async () => {
  for (const text of ['{"state":"closed","step":"welcome"}', '{"state":"open"}', "null", "{"]) {
    writeFileSync(join(shell.folder, "onboarding.json"), text);
    await loadOnboarding();
    expect(onboarding()).toBeUndefined();
  }
});
